import { isFiniteNumber, isHexKey, isPositiveInteger, isRecord } from '../../../lib/check.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { sanitiseDisplayName } from '../../../lib/room/names.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { type LateMessage, type ReadUpTo, readLateMessages } from './late-messages.ts';
import { readAllRecords, readRecord, unlessSealed, writeRecord } from './records.ts';
import { createPersonStore, type PersonStore, partsOf, personStore } from './stores.ts';
import { SAVED_ROOM } from './table.ts';

/** A room as this device remembers it. */
export type SavedRoom = {
  readonly roomId: string;
  /** The link by which the room was opened. */
  readonly link: string;
  readonly openedAt: Seconds;
  /** When the newest message that the person has read was sent; 0 for none. */
  readonly readAt: Seconds;
  /** The messages that were read of those sent at exactly `readAt`. */
  readonly readIds: readonly string[];
} & { readonly [Field in keyof OptionalFields]?: OptionalFields[Field] | undefined };

type OptionalFields = {
  /**
   * The beginning of the time whose messages the person has read on this very device, which has kept them. It ends at
   * `readHereAt`.
   */
  readHereFrom: number;
  readHereAt: Seconds;
  late: readonly LateMessage[];
  /** How far others have read who were in the room from this computer before, by the key as which they were there. */
  readBy: Readonly<Record<string, ReadUpTo>>;
  /** People who are missing in `readBy` have read nothing here. In rooms of earlier versions, they have read as far as the last one. */
  readApart: true;
  /**
   * As whom the room was made on this device, and the account by which that guest has signed in since: of all who use this device, they
   * alone keep the room. Earlier versions have not noted it.
   */
  madeBy: readonly string[];
  /** Whether the room stays in the list. */
  keep: boolean;
  endedAt: Seconds;
  endsAt: Seconds;
  /** The room destroys itself at its end. */
  destruct: true;
  /**
   * The room had no keeper when this device was there first. A person who has been there can make a link that names them as its
   * keeper: members follow them, but do not lose what they have.
   */
  hadNoKeeper: true;
  startsAt: Seconds;
  joinedAt: Seconds;
  /** The participant as whom this device joined last. */
  joinedAs: string;
  /** The person has left the room here. Nothing that is new there reaches them before they come back. */
  left: true;
  /**
   * Another person has put the room in the list. Its relays are theirs, and hear nothing of this device before the person opens
   * it.
   */
  invited: true;
  connectedAt: Seconds;
  readingPlace: ReadingPlace;
  name: string;
  /** The person's own name for a private chat. */
  chatLabel: string;
};

/** The place where the person left the log: a message, and how far it stood from the top. */
export type ReadingPlace = { readonly id: string; readonly offset: number };

export const MAX_READ_IDS = 2048;
const MAX_MESSAGE_ID_LENGTH = 128;

/** The name under which the room stands in the list. */
export const recordOfRoom = (roomId: string): string => SAVED_ROOM + roomId;

export const isMessageId = (value: unknown): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= MAX_MESSAGE_ID_LENGTH;

/** The readers of the optional fields. Each gives null for a value that the record goes on without. */
const OPTIONAL: { readonly [Field in keyof OptionalFields]: (value: unknown) => OptionalFields[Field] | null } = {
  readHereFrom: (value) => (isFiniteNumber(value) ? value : null),
  readHereAt: (value) => (isFiniteNumber(value) ? value : null),
  late: readLateMessages,
  readBy: readMarksOfOthers,
  readApart: (value) => value === true || null,
  madeBy: (value) => (Array.isArray(value) && value.every(isHexKey) ? value : null),
  keep: (value) => (typeof value === 'boolean' ? value : null),
  endedAt: (value) => (isFiniteNumber(value) ? value : null),
  endsAt: (value) => (isPositiveInteger(value) ? value : null),
  destruct: (value) => value === true || null,
  hadNoKeeper: (value) => value === true || null,
  startsAt: (value) => (isFiniteNumber(value) ? value : null),
  joinedAt: (value) => (isFiniteNumber(value) ? value : null),
  joinedAs: (value) => (isHexKey(value) ? value : null),
  left: (value) => value === true || null,
  invited: (value) => value === true || null,
  connectedAt: (value) => (isPositiveInteger(value) ? value : null),
  readingPlace: readPlace,
  name: sanitiseDisplayName,
  chatLabel: sanitiseDisplayName,
};

function readPlace(value: unknown): ReadingPlace | null {
  if (!isRecord(value) || !isMessageId(value.id) || !isFiniteNumber(value.offset)) return null;
  return { id: value.id, offset: value.offset };
}

function readMarksOfOthers(value: unknown): Readonly<Record<string, ReadUpTo>> | null {
  if (!isRecord(value)) return null;
  const marks = Object.entries(value).filter(([person]) => isHexKey(person));
  return Object.fromEntries(marks.flatMap(([person, mark]) => (isRecord(mark) ? [[person, readMark(mark)]] : [])));
}

const readMark = ({ readAt, readIds, late }: Readonly<Record<string, unknown>>): ReadUpTo => ({
  readAt: isFiniteNumber(readAt) ? readAt : 0,
  readIds: readIdList(readIds),
  late: readLateMessages(late) ?? undefined,
});

function readIdList(value: unknown): readonly string[] {
  if (!Array.isArray(value) || value.length > MAX_READ_IDS || !value.every(isMessageId)) return [];
  return [...new Set<string>(value)];
}

function readFields(value: unknown): Omit<SavedRoom, 'roomId'> | null {
  if (!isRecord(value)) return null;
  const { link, openedAt, readAt } = value;
  if (typeof link !== 'string' || link === '' || !isFiniteNumber(openedAt)) return null;
  const optional = Object.entries(OPTIONAL)
    .map(([name, check]) => [name, check(value[name])] as const)
    .filter(([, checked]) => checked !== null);
  return {
    ...(Object.fromEntries(optional) as Partial<OptionalFields>),
    link,
    openedAt,
    readAt: isFiniteNumber(readAt) ? readAt : 0,
    readIds: readIdList(value.readIds),
  };
}

export function loadSavedRoom(store: PersonStore, roomId: string): SavedRoom | null {
  const fields = isHexKey(roomId) ? readRecord(store, recordOfRoom(roomId), readFields) : null;
  return fields && { roomId, ...fields };
}

/**
 * Whether the room has ended: its keeper ended it, or the end has come that it was given. A clock that ran ahead has closed no
 * room for good.
 */
export const isRoomOver = ({ endedAt, endsAt = Number.POSITIVE_INFINITY }: SavedRoom, now: number): boolean =>
  endsAt <= now || (endedAt !== undefined && endedAt !== endsAt);

/** Whether a person who uses this device has the room in their list, and it is not over. */
export const isRoomAlive = (storage: KeyValueStore, roomId: string, now: Seconds): boolean =>
  (roomHolders(storage).get(roomId) ?? []).some((account) => {
    const room = unlessSealed(() => loadSavedRoom(personStore(storage, account), roomId), null);
    // a record that cannot be read may be that of a room that goes on
    return room === null || !isRoomOver(room, now);
  });

/** When the next of these rooms ends by the clock. Never, when none will. */
export const nextEnd = (rooms: readonly SavedRoom[], now: number): number =>
  Math.min(...rooms.flatMap((room) => (isRoomOver(room, now) ? [] : (room.endsAt ?? []))), Number.POSITIVE_INFINITY);

/**
 * The record of a room that the person has opened. Null also for one that another person has put in the list: its link says
 * nothing yet of the room.
 */
export function loadKnownRoom(store: PersonStore, roomId: string): SavedRoom | null {
  const room = loadSavedRoom(store, roomId);
  return room?.invited ? null : room;
}

/** All rooms of these records, the one that was opened last first. */
export const listRoomRecords = (store: PersonStore): readonly SavedRoom[] =>
  readAllRecords(store, SAVED_ROOM, readFields)
    .flatMap(({ id, value }) => (value && isHexKey(id) ? [{ roomId: id, ...value }] : []))
    .sort((a, b) => b.openedAt - a.openedAt || (a.roomId < b.roomId ? -1 : 1));

/** How many rooms have a record here that cannot be read, so that they are missing among those that were. */
export function countLostRooms(store: PersonStore, read: readonly SavedRoom[]): number {
  const names = new Set(read.map(({ roomId }) => recordOfRoom(roomId)));
  return store.keys().filter((name) => name.startsWith(SAVED_ROOM) && !names.has(name)).length;
}

export const writeSavedRoom = (store: PersonStore, { roomId, ...fields }: SavedRoom): void =>
  writeRecord(store, recordOfRoom(roomId), fields);

export const removeSavedRoom = (store: PersonStore, roomId: string): void => store.remove(recordOfRoom(roomId));

/** Tells when another window of the program has changed the list, or read a room in it. */
export function onSavedRoom(window: Pick<Window, 'addEventListener'>, signal: AbortSignal, changed: () => void): void {
  const hear = ({ key }: StorageEvent) => partsOf(key ?? '').name.startsWith(SAVED_ROOM) && changed();
  window.addEventListener('storage', hear, { signal });
}

/**
 * The records in which the rooms of a person's list lie. While all people here share one list, the rooms that an account has from
 * another device stand apart.
 */
export const roomStores = (
  storage: KeyValueStore,
  { records, pubkey }: { readonly records: PersonStore; readonly pubkey: string | null },
): readonly PersonStore[] => (pubkey === null ? [records] : [records, createPersonStore(storage, pubkey)]);

/** Whether the room stands in a person's list, also when its record cannot be read. */
export const isInList = (storage: KeyValueStore, person: Parameters<typeof roomStores>[1], roomId: string): boolean =>
  roomStores(storage, person).some((records) => unlessSealed(() => records.get(recordOfRoom(roomId)), '') !== null);

/** The holders of each room on this device: accounts, and null for the list that all people here share. */
export function roomHolders(storage: KeyValueStore): ReadonlyMap<string, readonly (string | null)[]> {
  const holders = new Map<string, (string | null)[]>();
  for (const { account, name } of storage.keys().map(partsOf)) {
    if (!name.startsWith(SAVED_ROOM)) continue;
    const roomId = name.slice(SAVED_ROOM.length);
    holders.set(roomId, [...(holders.get(roomId) ?? []), account]);
  }
  return holders;
}
