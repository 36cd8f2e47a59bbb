import { isHexKey, isPositiveInteger, isRecord } from '../../../lib/check.ts';
import { fromHex, toHex } from '../../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { invitationOf } from '../../../lib/home-node/any-link.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import { keptPastEpochs, type PastEpoch } from '../../../lib/room/epochs/past-epochs.ts';
import { sanitiseDisplayName } from '../../../lib/room/names.ts';
import { deriveRoom, isEpoch } from '../../../lib/room/room-keys.ts';
import type { NamedPerson } from '../../../lib/session/people-view.ts';
import { readPastEpoch } from './epoch-records.ts';
import { writeRecord } from './records.ts';
import { type PersonStore, partsOf } from './stores.ts';
import { keysIn } from './table.ts';

/**
 * Access to a room whose first key is worth nothing any more, since the owner has changed it and lets each device in by hand.
 * A mistake here would lock a person out or follow a false owner, so nothing damaged is passed over in silence.
 */
export type RotatedRoomAccess = {
  /** The link, which names the room and its owner. */
  readonly link: string;
  readonly roomSecret: Uint8Array;
  readonly epoch: number;
  readonly epochSecret: Uint8Array;
  /** When the owner changed the key. */
  readonly rotatedAt: Seconds;
  readonly past: readonly PastEpoch[];
  /** The owner's key, on their own device. */
  readonly ownerSk?: Uint8Array | undefined;
  readonly members?: readonly string[] | undefined;
  readonly removed?: readonly string[] | undefined;
  /** The people who belonged to the room when its first key was replaced, on the owner's own device. */
  readonly before?: readonly NamedPerson[] | undefined;
  /** Whether the key has changed again, so that the owner has to let this device in once more. */
  readonly needsApproval?: true | undefined;
};

/**
 * The beginning of the records' names. The room follows, and for the access of one person their own key. The caller holds the
 * browser's lock of the room's name.
 */
const ROTATED = 'quendle.rotated-room.v1.';

const UNVERIFIED = 'This device could not verify its saved access to the rotated room.';
const OTHER_OWNER = 'This invitation does not match the owner already kept for this room.';
const OTHER_CHANGE = 'This invitation does not match the owner and key change already kept for this room.';
const OTHER_KEY = 'This invitation does not match the latest room key this device holds.';

/** Whether the room's first key was replaced, as far as this device knows. True also when its access is over. */
export const hasRotatedRoom = (store: PersonStore, roomId: string): boolean =>
  store.get(ROTATED + roomId) !== null || peopleWithAccess(store, roomId).length > 0;

/**
 * Whether a member who is in the room has to leave it, since its key was replaced meanwhile. `approved` is the key of a member
 * whom the owner let in by hand: their access follows the room from key to key, and ends with its record.
 */
export const isAccessReplaced = (store: PersonStore, roomId: string, approved: string | undefined): boolean =>
  approved === undefined ? hasRotatedRoom(store, roomId) : !peopleWithAccess(store, roomId).includes(approved);

/** Calls `changed` with a room when another window of the program has changed the access to it. */
export function onRotatedRoom(
  window: Pick<Window, 'addEventListener'>,
  signal: AbortSignal,
  changed: (roomId: string) => void,
): void {
  const hear = ({ key }: StorageEvent) => {
    const { name } = partsOf(key ?? '');
    const [roomId] = name.startsWith(ROTATED) ? keysIn(name) : [];
    if (roomId !== undefined) changed(roomId);
  };
  window.addEventListener('storage', hear, { signal });
}

/** The access of one person. Throws when the record is damaged. */
export function readRotatedRoomAccess(
  store: PersonStore,
  roomId: string,
  participant: string,
): RotatedRoomAccess | null {
  const text = store.get(keyOf(roomId, participant));
  return text === null ? null : parseRotatedRoomAccess(text, roomId);
}

function parseRotatedRoomAccess(text: string, roomId: string): RotatedRoomAccess {
  const access = readAccess(parseJson(text));
  if (!access || !isSound(access, roomId)) throw new Error(UNVERIFIED);
  return access;
}

/** Checks the room's owner. Throws when this device has followed another one, also one whose access is over. */
export function checkRotatedRoomOwner(store: PersonStore, roomId: string, owner: string): void {
  const retired = store.get(ROTATED + roomId);
  const owners = rotatedAccesses(store, roomId).map(({ link }) => ownerOf(link, roomId));
  if ([...owners, ...(retired === null ? [] : [retired])].some((each) => each !== owner)) throw new Error(OTHER_OWNER);
}

/** Keeps the access of one person. Throws rather than let an older or a foreign key take the place of the one that is kept. */
export function keepRotatedRoomAccess(
  store: PersonStore,
  roomId: string,
  participant: string,
  access: RotatedRoomAccess,
  now: number,
): void {
  const owner = ownerOf(access.link, roomId);
  if (!isHexKey(participant) || owner === null || access.rotatedAt > now) throw new Error(UNVERIFIED);
  checkRotatedRoomOwner(store, roomId, owner);
  for (const other of rotatedAccesses(store, roomId)) {
    if (other.rotatedAt !== access.rotatedAt) throw new Error(OTHER_CHANGE);
    if (other.epoch === access.epoch && !isSame(other.epochSecret, access.epochSecret)) throw new Error(OTHER_KEY);
  }
  const own = readRotatedRoomAccess(store, roomId, participant);
  const isOlder = own && (access.epoch < own.epoch || (access.epoch === own.epoch && isApprovalSkipped(own, access)));
  if (isOlder) throw new Error(OTHER_KEY);

  const ownerSk = access.ownerSk ?? own?.ownerSk;
  const past = keptPastEpochs(
    access.past.filter(({ epoch }) => epoch > 0),
    now,
  );
  write(store, roomId, participant, { ...access, ownerSk, past });
}

function write(store: PersonStore, roomId: string, participant: string, access: RotatedRoomAccess): void {
  const { roomSecret, epochSecret, ownerSk, past } = access;
  const record = {
    ...access,
    roomSecret: toHex(roomSecret),
    epochSecret: toHex(epochSecret),
    ownerSk: ownerSk && toHex(ownerSk),
    past: past.map((each) => ({ ...each, secret: toHex(each.secret) })),
  };
  // a record that could not be read again must not take the place of one that can
  parseRotatedRoomAccess(JSON.stringify(record), roomId);
  writeRecord(store, keyOf(roomId, participant), record);
}

/**
 * Corrects the date of a change that the owner made while their clock was ahead. They could let no member in, and remove none,
 * before that time came, so it is set to the present one. All others have the date from the owner.
 */
export function correctRotatedDate(store: PersonStore, roomId: string, now: number): void {
  const kept = peopleWithAccess(store, roomId).flatMap((participant) => {
    const access = readRotatedRoomAccess(store, roomId, participant);
    return access ? [{ participant, access }] : [];
  });
  if (!kept.some(({ access }) => access.ownerSk && access.rotatedAt > now)) return;
  // the owner's record comes last: a program that ends before it does all of this again
  for (const { participant, access } of kept.sort((a, b) => Number(!!a.access.ownerSk) - Number(!!b.access.ownerSk))) {
    const past = access.past.map((each) => ({ ...each, leftAt: now }));
    write(store, roomId, participant, { ...access, rotatedAt: now, past });
  }
}

/** Forgets a person's keys, and remembers whose room it was: no other owner may take it over with another link. */
export function retireRotatedAccess(store: PersonStore, roomId: string, participant: string): void {
  const access = readRotatedRoomAccess(store, roomId, participant);
  const owner = access && ownerOf(access.link, roomId);
  if (owner) store.set(ROTATED + roomId, owner);
  store.remove(keyOf(roomId, participant));
}

/** Forgets the keys of all people who were in the room with this store, also where it is unknown whose room it was. */
export function retireRotatedRoom(store: PersonStore, roomId: string): void {
  for (const participant of peopleWithAccess(store, roomId)) {
    try {
      retireRotatedAccess(store, roomId, participant);
    } catch (error) {
      console.warn('Access to a room that is forgotten could not be verified:', error);
      store.remove(keyOf(roomId, participant));
    }
  }
}

/** The earlier keys of the room, with its first one for the messages from before the change. None was left later than now. */
export const rotatedPastEpochs = (
  { past, roomSecret, rotatedAt }: RotatedRoomAccess,
  now: number,
): readonly PastEpoch[] =>
  keptPastEpochs(
    [...past, { epoch: 0, secret: roomSecret, leftAt: rotatedAt }].map((each) => ({
      ...each,
      leftAt: Math.min(each.leftAt, now),
    })),
    now,
  );

const keyOf = (roomId: string, participant: string) => `${ROTATED}${roomId}.${participant}`;

/** The people who have access with this store. */
export function peopleWithAccess(store: PersonStore, roomId: string): readonly string[] {
  const prefix = keyOf(roomId, '');
  return store
    .keys()
    .filter((key) => key.startsWith(prefix))
    .map((key) => key.slice(prefix.length));
}

/** The access of all people who use these records. Throws when one is damaged. */
export const rotatedAccesses = (store: PersonStore, roomId: string): readonly RotatedRoomAccess[] =>
  peopleWithAccess(store, roomId).flatMap((participant) => readRotatedRoomAccess(store, roomId, participant) ?? []);

/** The owner of the room to which the link leads. Null when it leads elsewhere. */
function ownerOf(link: string, roomId: string): string | null {
  const invitation = invitationOf(link);
  return invitation?.ownerApprovedRoom === roomId ? invitation.inviter : null;
}

const isApprovalSkipped = (own: RotatedRoomAccess, access: RotatedRoomAccess) =>
  own.needsApproval === true && access.needsApproval !== true;

function readAccess(value: unknown): RotatedRoomAccess | null {
  if (!isRecord(value) || typeof value.link !== 'string' || !Array.isArray(value.past)) return null;
  const { link, roomSecret, epochSecret, epoch, rotatedAt, ownerSk, members, removed, before } = value;
  if (!isHexKey(roomSecret) || !isHexKey(epochSecret) || !isEpoch(epoch) || !isPositiveInteger(rotatedAt)) return null;
  const past = value.past.map(readPastEpoch);
  if (!past.every((each) => each !== null)) return null;
  const people = [members, removed].map((list) => (list === undefined ? undefined : readPeople(list)));
  if (people.includes(null) || (ownerSk !== undefined && !isHexKey(ownerSk))) return null;
  return {
    link,
    roomSecret: fromHex(roomSecret),
    epochSecret: fromHex(epochSecret),
    epoch,
    rotatedAt,
    past,
    ownerSk: ownerSk === undefined ? undefined : fromHex(ownerSk),
    members: people[0] ?? undefined,
    removed: people[1] ?? undefined,
    before: Array.isArray(before) ? before.flatMap(readPerson) : undefined,
    needsApproval: value.needsApproval === true || undefined,
  };
}

function isSound(access: RotatedRoomAccess, roomId: string): boolean {
  const { link, roomSecret, epochSecret, epoch, rotatedAt, past, ownerSk } = access;
  const owner = ownerOf(link, roomId);
  if (owner === null || epoch < 1 || deriveRoom(roomSecret).roomId !== roomId || isSame(roomSecret, epochSecret)) {
    return false;
  }
  if (ownerSk && publicKeyOf(ownerSk) !== owner) return false;
  const isEarlier = ({ epoch: left, secret, leftAt }: PastEpoch) =>
    left >= 1 && left < epoch && leftAt >= rotatedAt && !isSame(secret, roomSecret) && !isSame(secret, epochSecret);
  return past.every(isEarlier) && new Set(past.map((each) => each.epoch)).size === past.length;
}

const readPeople = (value: unknown): readonly string[] | null =>
  Array.isArray(value) && value.every(isHexKey) ? [...new Set(value)] : null;

const readPerson = (value: unknown): NamedPerson | readonly never[] =>
  isRecord(value) && isHexKey(value.participant)
    ? { participant: value.participant, name: sanitiseDisplayName(value.name) }
    : [];

const isSame = (a: Uint8Array, b: Uint8Array): boolean => toHex(a) === toHex(b);
