/**
 * Many relays refuse frames of more than 65,536 bytes. Sealed texts are padded in steps: the longest that fits into such a
 * frame has 40,960 bytes, and the next step makes the frame 66,070 bytes long.
 */
const LONGEST_BODY = 40_960;

/** Bodies are ASCII text, so each character is one byte. */
export const bytesLeft = (body: object): number => LONGEST_BODY - JSON.stringify(body).length;

/** Leaves out the list of members when that alone makes the body too long. Readers then keep the list that they have. */
export function fitMembers<Body extends { readonly members?: unknown }>(body: Body): Body {
  const fitting = bytesLeft(body) < 0 ? { ...body, members: undefined } : body;
  if (bytesLeft(fitting) < 0) throw new Error('too many people were removed from this room for one message');
  return fitting;
}
