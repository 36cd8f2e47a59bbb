/**
 * Many relays refuse frames of more than 65,536 bytes. Sealed texts are padded in steps: the longest that fits into such a
 * frame has 40,960 bytes, and the next step makes the frame 66,070 bytes long.
 */
const LONGEST_BODY = 40_960;
/** A key of a person in a list, with its quotation marks and comma. */
export const PERSON_BYTES = 67;

/** Bodies are ASCII text, so each character is one byte. */
export const bytesLeft = (body: object): number => LONGEST_BODY - JSON.stringify(body).length;

/**
 * Leaves out the list of members when that alone makes the body too long. Readers then keep the list that they have. `more` bytes are
 * needed for what is added later.
 */
export function fitMembers<Body extends { readonly members?: unknown }>(body: Body, more = 0): Body {
  const fitting = bytesLeft(body) < more ? { ...body, members: undefined } : body;
  if (bytesLeft(fitting) < more) throw new Error('too many people were removed from this room for one message');
  return fitting;
}

/**
 * Of people who were removed, the first ones, as many as have room in so many bytes. There is always one: a device that knows of no removal
 * gives the room's key to each guest.
 */
export const fitRemoved = (people: readonly string[], bytes: number): readonly string[] =>
  people.slice(0, Math.max(1, Math.floor(bytes / PERSON_BYTES)));
