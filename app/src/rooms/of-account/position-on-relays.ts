import { isNewer, type NostrEvent } from '../../../../lib/nostr/event.ts';
import { mergePositions, type ReadPositions, readPlace } from './read-position-record.ts';

/** A record of a room's read positions, as relays have it. */
export type HeldRecord = { readonly event: NostrEvent; readonly positions: ReadPositions };

/**
 * What relays hold of one room's read positions. Two devices that knew of no record may each have begun one: the lower place
 * counts for both.
 */
export type PositionOnRelays = {
  /** The `d` tag of the record that counts. */
  place: string | null;
  /** That record. Null while relays lack it. */
  held: HeldRecord | null;
  /** The others, by their ids, which are to be deleted: those of the old form, and those at another place. */
  readonly surplus: Map<string, NostrEvent>;
};

/** Notes a record that a relay has. Gives whether it is the one that counts now. */
export function noteHeld(room: PositionOnRelays, record: HeldRecord): boolean {
  const { event } = record;
  const place = readPlace(event);
  if (place === null || (room.place !== null && place > room.place)) {
    room.surplus.set(event.id, event);
    return false;
  }
  if (room.held && place === room.place && !isNewer(event, room.held.event)) return false;
  if (room.held && place !== room.place) room.surplus.set(room.held.event.id, room.held.event);
  Object.assign(room, { place, held: record });
  return true;
}

/** Whether relays know all of these positions. */
export const knowsAll = ({ held }: PositionOnRelays, positions: ReadPositions): boolean =>
  held !== null && !mergePositions(held.positions, positions).ahead;
