import { isHexKey, isPositiveInteger, isRecord } from '../../../lib/check.ts';
import { fromHex, toHex, wipe } from '../../../lib/crypto/bytes.ts';
import { isSecretKey, newSecretKey, publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { type NodeRoomDescriptor, verifyNodeRoomDescriptor } from '../../../lib/home-node/descriptor.ts';
import { readMemberGrant } from '../../../lib/home-node/member-grant.ts';
import type { NodeGrant } from '../../../lib/node-grants/access-event.ts';
import { readEvent, tagValue } from '../../../lib/nostr/event.ts';
import { sanitiseDisplayName } from '../../../lib/room/names.ts';
import { deriveRoom, isEpoch } from '../../../lib/room/room-keys.ts';
import { readAllRecords, readRecord, unlessSealed, writeRecord } from './records.ts';
import type { PersonStore } from './stores.ts';

/** The record of an account's room that lives on a home node. Callers that read one wipe its keys. Times are whole seconds. */
export type NodeRoomRecord = {
  readonly node: NodeRoomDescriptor;
  /** The room's link before it moved to the node, and whether this device has followed. Absent for a room that began there. */
  readonly source?: { readonly link: string; readonly activated: boolean } | undefined;
  readonly participant: string;
  readonly secret: Uint8Array;
  readonly deviceSk: Uint8Array;
  /** The key of the room's authority, on the devices of its keeper. */
  readonly authoritySk?: Uint8Array | undefined;
  /** `creating`: the node may not know the room yet. */
  readonly phase: 'creating' | 'active';
  /** The grant that lets this device use the node, also one that has run out. */
  readonly grant?: NodeGrant | undefined;
  readonly epochHint: number;
  readonly startsAt: Seconds;
  readonly name?: string | undefined;
};

/** The beginnings of the records' names. The account and the room follow. */
const ROOM = 'quendle.node-room.v1.';
const DEVICE = 'quendle.node-device.v1.';

const AHEAD_SECONDS = 30;
const LONGEST_LINK = 32_768;
const NOT_SAVED = 'Node room recovery could not be saved';
const OTHER_DEVICE = 'Another node device identity is already saved for this room';

export const readNodeRoom = (store: PersonStore, roomId: string, account: string, now: number): NodeRoomRecord | null =>
  readRecord(store, `${ROOM}${account}.${roomId}`, readerOf(store, roomId, account, now));

export const listNodeRooms = (store: PersonStore, account: string, now: number): readonly NodeRoomRecord[] =>
  readAllRecords(store, `${ROOM}${account}.`, (value) => value).flatMap(
    ({ id, value }) => unlessSealed(() => readerOf(store, id, account, now)(value), null) ?? [],
  );

/**
 * The secret of a room on a node, and its link before it moved there, if it did. Any person of this store may have been in it.
 */
export function keysOfNodeRoom(
  store: PersonStore,
  roomId: string,
  now: number,
): { readonly secret: Uint8Array; readonly movedFrom: string | undefined } | null {
  for (const { id } of readAllRecords(store, ROOM, () => null)) {
    const [account = '', room] = id.split('.');
    const record = room === roomId ? readNodeRoom(store, roomId, account, now) : null;
    const found = record && { secret: record.secret.slice(), movedFrom: record.source?.link };
    wipeNodeRoom(record);
    if (found) return found;
  }
  return null;
}

/** Keeps a room's record. One that could not be read again does not take the place of one that can. */
export function saveNodeRoom(store: PersonStore, record: NodeRoomRecord, now: number): void {
  const { node, source, participant, secret, deviceSk, authoritySk, phase, grant, epochHint, startsAt, name } = record;
  const fields = {
    v: 1,
    node: node.event,
    source,
    participant,
    secret: toHex(secret),
    authoritySk: authoritySk && toHex(authoritySk),
    phase,
    grant: grant?.event,
    epochHint,
    startsAt,
    name,
  };
  const written: unknown = JSON.parse(JSON.stringify(fields));
  const read = readerOf(store, node.room, participant, now)(written);
  const isSame = read !== null && toHex(read.deviceSk) === toHex(deviceSk);
  for (const key of [read?.secret, read?.deviceSk, read?.authoritySk]) wipe(key);
  if (!isSame) throw new Error(NOT_SAVED);
  writeRecord(store, `${ROOM}${participant}.${node.room}`, fields);
}

/** Keeps the room on another computer of its keeper. That computer has yet to let itself in. */
export function adoptNodeRoom(
  store: PersonStore,
  node: NodeRoomDescriptor,
  account: string,
  { secret, key }: { readonly secret: string; readonly key: string },
  now: number,
): void {
  const keys = {
    secret: fromHex(secret),
    authoritySk: fromHex(key),
    deviceSk: nodeDeviceKey(store, node.room, account),
  };
  const record = { node, participant: account, ...keys, phase: 'creating', epochHint: 0, startsAt: now } as const;
  saveNodeRoom(store, record, now);
  wipeNodeRoom(record);
}

/** Keeps a later grant from the room's authority. */
export function renewNodeGrant(store: PersonStore, roomId: string, account: string, grant: NodeGrant, now: number) {
  const record = readNodeRoom(store, roomId, account, now);
  if (record) saveNodeRoom(store, { ...record, phase: 'active', grant }, now);
  wipeNodeRoom(record);
}

/** Removes a room's record. The device's own key stays, by which it is let in again. */
export const removeNodeRoom = (store: PersonStore, roomId: string, account: string): void =>
  store.remove(`${ROOM}${account}.${roomId}`);

export function wipeNodeRoom(record: NodeRoomRecord | null): void {
  for (const key of [record?.secret, record?.deviceSk, record?.authoritySk]) wipe(key);
}

/** The key by which the node knows this device. It stays the same for as long as the room is here. */
export function nodeDeviceKey(store: PersonStore, roomId: string, account: string): Uint8Array {
  const name = `${DEVICE}${account}.${roomId}`;
  const kept = store.get(name);
  if (kept !== null) {
    const key = readKey(kept);
    if (!key) throw new Error('This node room device key cannot be read');
    return key;
  }
  const key = newSecretKey();
  store.set(name, toHex(key));
  return key;
}

/** Makes the device's key in a room that moves to a node its key there, too: the device stays who it is. */
export function pinNodeDeviceKey(
  store: PersonStore,
  { existing, authority, serviceKey, room }: NodeRoomDescriptor,
  account: string,
  deviceSk: Uint8Array,
): void {
  if (!existing) throw new Error('This is not an existing-room node destination');
  if ([authority, serviceKey].includes(publicKeyOf(deviceSk))) throw new Error('Invalid room device identity');
  const name = `${DEVICE}${account}.${room}`;
  const isOther = store.get(name) !== toHex(deviceSk);
  // without its room, a key is of no use
  if (isOther && store.get(name) !== null && store.get(`${ROOM}${account}.${room}`) !== null)
    throw new Error(OTHER_DEVICE);
  if (isOther) store.set(name, toHex(deviceSk));
}

const readerOf =
  (store: PersonStore, roomId: string, account: string, now: number) =>
  (value: unknown): NodeRoomRecord | null => {
    if (!isRecord(value) || value.v !== 1 || value.participant !== account) return null;
    const { phase, epochHint, startsAt } = value;
    if ((phase !== 'creating' && phase !== 'active') || !isEpoch(epochHint)) return null;
    if (!isPositiveInteger(startsAt) || startsAt > now + AHEAD_SECONDS) return null;
    const event = readEvent(value.node);
    // a room that is over can still be read
    const node = event && verifyNodeRoomDescriptor(event, Math.min(now, event.created_at));
    const source = readSource(value.source);
    if (node?.room !== roomId || source === null || (source && !node.existing)) return null;

    const secret = isHexKey(value.secret) ? fromHex(value.secret) : null;
    const deviceSk = readKey(store.get(`${DEVICE}${account}.${roomId}`));
    const authoritySk = value.authoritySk === undefined ? undefined : readKey(value.authoritySk);
    const grant = deviceSk && value.grant !== undefined ? readGrant(value.grant, node, deviceSk) : undefined;
    const isKeeper = authoritySk && publicKeyOf(authoritySk) === node.authority;
    const isWhole = phase === 'creating' ? isKeeper : grant !== undefined;
    const isSound = grant !== null && (authoritySk === undefined || isKeeper) && isWhole;
    if (!secret || !deviceSk || !isSound || deriveRoom(secret).roomId !== roomId) {
      for (const key of [secret, deviceSk, authoritySk]) wipe(key);
      return null;
    }
    const name = sanitiseDisplayName(value.name) ?? undefined;
    const keys = { secret, deviceSk, authoritySk: authoritySk ?? undefined };
    return { node, source, participant: account, ...keys, phase, grant, epochHint, startsAt, name };
  };

function readSource(value: unknown): NodeRoomRecord['source'] | null {
  if (value === undefined) return undefined;
  if (!isRecord(value) || typeof value.link !== 'string' || typeof value.activated !== 'boolean') return null;
  const { link, activated } = value;
  return link.length <= LONGEST_LINK && link.includes('#') ? { link, activated } : null;
}

/** Reads a grant as it was while it held. The room's keys must not be lost with one that was signed while the clock was ahead. */
function readGrant(value: unknown, node: NodeRoomDescriptor, deviceSk: Uint8Array): NodeGrant | null {
  const event = readEvent(value);
  const expiration = Number(event && tagValue(event, 'expiration'));
  return event && readMemberGrant(event, node, publicKeyOf(deviceSk), expiration - 1);
}

function readKey(value: unknown): Uint8Array | null {
  const key = isHexKey(value) ? fromHex(value) : null;
  return key && isSecretKey(key) ? key : null;
}
