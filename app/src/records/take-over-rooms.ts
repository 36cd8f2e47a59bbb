import { isRecord } from '../../../lib/check.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { readEvent } from '../../../lib/nostr/event.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import { SealedRecordError } from '../../../lib/storage/seal.ts';
import { accountRecords, isAccountRecord } from './account-stores.ts';
import { invitationRecordsOf } from './kept-admissions.ts';
import { keptParticipantKey } from './participant-key.ts';
import { readRecord } from './records.ts';
import { listRoomRecords, type SavedRoom } from './saved-room.ts';
import { clearRoomJoin } from './saved-rooms.ts';
import type { DeviceStore, PersonStore } from './stores.ts';

const NAME = 'quendle.name';
const ROOM = 'quendle.room.';
const PENDING = 'quendle.pending.';

/**
 * Opens an account's own records. Rooms that the account joined while everybody here shared one list come along first, with
 * their keys and unsent messages: each record moves in one step, so a program that ends in the middle goes on at the next
 * start.
 */
export function openAccountRecords(device: DeviceStore, pubkey: string): DeviceStore {
  const own = accountRecords(device, pubkey);
  for (const room of listRoomRecords(device).filter((room) => isOf(device, room, pubkey))) {
    for (const key of recordsOf(device, room.roomId, pubkey)) move(device, own, key);
  }
  return own;
}

/**
 * For the account that was here when the records were still shared. It keeps its name and, in its list, the rooms in which
 * nobody was yet, or only a visitor. The keys and unsent messages in those are the visitor's, and stay with the device.
 */
export function copySharedRecords(device: DeviceStore, own: PersonStore): void {
  copyMissing(device, own, NAME);
  const visitor = keptParticipantKey(device);
  const visitorPubkey = visitor && publicKeyOf(visitor);
  for (const { roomId, joinedAs } of listRoomRecords(device)) {
    if (joinedAs !== undefined && joinedAs !== visitorPubkey) continue;
    for (const key of [ROOM + roomId, ...invitationRecordsOf(device, roomId)]) copyMissing(device, own, key);
    clearRoomJoin(own, roomId);
  }
}

/** Whoever holds a pass for the room says it best: the room may have been joined again by somebody else. */
function isOf(device: DeviceStore, { roomId, joinedAs }: SavedRoom, pubkey: string): boolean {
  const passes = ['quendle.credential.', 'quendle.own-credential.'].map((prefix) =>
    readRecord(device, prefix + roomId, readEvent),
  );
  const holder = passes.find((pass) => pass !== null)?.pubkey ?? joinedAs;
  return holder === pubkey && (joinedAs === undefined || joinedAs === pubkey);
}

/** The room itself comes last: as long as it stands there, the next start finds what is left of the others. */
function recordsOf(store: PersonStore, roomId: string, pubkey: string): readonly string[] {
  const room = ROOM + roomId;
  // access to a room with a changed key is kept for each person
  const isOfRoom = (key: string) => key.endsWith(`.${roomId}`) || key.endsWith(`.${roomId}.${pubkey}`);
  const others = store.keys().filter((key) => key !== room && isAccountRecord(key) && isOfRoom(key));
  return [...others, ...invitationRecordsOf(store, roomId), room];
}

function move(from: PersonStore, to: PersonStore, key: string): void {
  try {
    const text = from.get(key);
    const there = to.get(key);
    if (text === null) return;
    if (there === null) to.set(key, text);
    else if (key.startsWith(PENDING)) to.set(key, joinUnsent(there, text));
    from.remove(key);
  } catch (error) {
    // what cannot be opened stays where it is, for whoever may open it one day
    if (!(error instanceof SealedRecordError)) throw error;
  }
}

function copyMissing(from: PersonStore, to: PersonStore, key: string): void {
  const text = from.get(key);
  if (text !== null && to.get(key) === null) to.set(key, text);
}

/** Another window may have gone on with the shared records for a while. Each message has its own id. */
function joinUnsent(there: string, more: string): string {
  const [known, added] = [parseJson(there), parseJson(more)];
  if (!Array.isArray(known) || !Array.isArray(added)) return there;
  const ids = new Set(known.map((entry) => isRecord(entry) && entry.id));
  return JSON.stringify([...known, ...added.filter((entry) => isRecord(entry) && !ids.has(entry.id))]);
}
