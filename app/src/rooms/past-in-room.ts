import { wipe } from '../../../lib/crypto/bytes.ts';
import type { Person } from '../account/person.ts';
import { keeperKey } from '../joining/link/keeper-key.ts';
import type { RoomAccess } from '../open/room-context.ts';
import { loadSavedRoom } from '../records/saved-room.ts';
import { isKeptByAccount } from './of-account/bookmark-store.ts';

/** What a person has had to do with a room, on this device or another one of theirs. Null for one that is new to them. */
export type PastInRoom = 'made' | 'visited' | null;

export function pastInRoom({ records, pubkey }: Pick<Person, 'records' | 'pubkey'>, access: RoomAccess): PastInRoom {
  const { roomId, startedHere } = access;
  const ownerSk = pubkey && keeperKey(records, pubkey, access);
  if (ownerSk) wipe(ownerSk);
  if (startedHere || ownerSk) return 'made';
  const wasHere = loadSavedRoom(records, roomId)?.joinedAs !== undefined;
  return wasHere || (pubkey !== null && isKeptByAccount(records, roomId, pubkey)) ? 'visited' : null;
}
