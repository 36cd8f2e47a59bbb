import { isFiniteNumber, isHexKey, isRecord } from '../../../lib/check.ts';
import { fromHex, toHex } from '../../../lib/crypto/bytes.ts';
import { newSecretKey } from '../../../lib/crypto/nostr-keys.ts';
import { type NostrEvent, readEvent } from '../../../lib/nostr/event.ts';
import { credentialExpiry } from '../../../lib/room/credentials/device-credential.ts';
import { readAllRecords, readOrRemove, readRecord, writeRecord } from './records.ts';
import { loadSavedRoom } from './saved-room.ts';
import type { PersonStore } from './stores.ts';

/** What makes this device itself in a room: its key, the credentials that vouch for it, and the keys that open its copies. */

const DEVICE = 'quendle.device.';
const PAIRED = 'quendle.credential.';
const OWN = 'quendle.own-credential.';
const SEALS = 'quendle.own-seal.';

const UNUSED_KEY_SECONDS = 30 * 24 * 60 * 60;
const MAX_SEAL_KEYS = 128;

/** `oldAt`: when it was first found that nobody had used it for 30 days. */
type DeviceKey = { readonly sk: string; readonly at: number; readonly oldAt?: number };

function readDeviceKey(value: unknown): DeviceKey | null {
  if (!isRecord(value) || typeof value.sk !== 'string' || !isFiniteNumber(value.at)) return null;
  const sk = value.sk.toLowerCase();
  return isHexKey(sk) ? { sk, at: value.at, ...(isFiniteNumber(value.oldAt) && { oldAt: value.oldAt }) } : null;
}

/**
 * Removes what nobody has used for 30 days, but not in the first 30 that say so: the clock may be ahead for a while, and without
 * their keys this device would be a stranger in all its rooms.
 */
function dropUnusedKeys(store: PersonStore, now: number): void {
  for (const { id, value } of readAllRecords(store, DEVICE, readDeviceKey)) {
    if (!value) store.remove(DEVICE + id);
    else if (value.at + UNUSED_KEY_SECONDS <= now) {
      const oldAt = Math.min(value.oldAt ?? now, now);
      // what was written with it is deleted with it when the room destroys itself
      if (oldAt + UNUSED_KEY_SECONDS > now || loadSavedRoom(store, id)?.destruct) noteOld(store, id, value, oldAt);
      else store.remove(DEVICE + id);
    }
  }
}

function noteOld(store: PersonStore, roomId: string, key: DeviceKey, oldAt: number): void {
  if (key.oldAt === oldAt) return;
  try {
    writeRecord(store, DEVICE + roomId, { ...key, oldAt });
  } catch {
    // a full disk keeps nobody out of the room that they open, and the next visit looks again
  }
}

/** The same key at each visit, until the room was not opened for a month. Times are whole seconds. */
export function roomDeviceKey(store: PersonStore, roomId: string, now: number): Uint8Array {
  dropUnusedKeys(store, now);
  const kept = readRecord(store, DEVICE + roomId, readDeviceKey);
  const secretKey = kept ? fromHex(kept.sk) : newSecretKey();
  writeRecord(store, DEVICE + roomId, { sk: toHex(secretKey), at: now });
  return secretKey;
}

/** The same for whoever only looks into the room: this makes no key, and none lasts longer for it. */
export function keptDeviceKey(store: PersonStore, roomId: string, now: number): Uint8Array | null {
  const kept = readRecord(store, DEVICE + roomId, readDeviceKey);
  return kept && kept.at + UNUSED_KEY_SECONDS > now ? fromHex(kept.sk) : null;
}

/** The same, however long ago that was: it still deletes what it has written. */
export function lastDeviceKey(store: PersonStore, roomId: string): Uint8Array | null {
  const kept = readRecord(store, DEVICE + roomId, readDeviceKey);
  return kept && fromHex(kept.sk);
}

/** For a room in which the device is known by a key already. */
export function keepDeviceKey(store: PersonStore, roomId: string, secretKey: Uint8Array, now: number): void {
  const kept = keptDeviceKey(store, roomId, now);
  if (!kept || toHex(kept) !== toHex(secretKey)) writeRecord(store, DEVICE + roomId, { sk: toHex(secretKey), at: now });
}

/** The credential that a person's other device gave to this one, while it is valid. */
export const pairedCredential = (store: PersonStore, roomId: string, now: number): NostrEvent | null =>
  readRecord(store, PAIRED + roomId, (value) => validCredential(value, now));

/**
 * Whether a person's other device has added this one to the room, also when the credential has run out: nobody should become
 * somebody else there unasked.
 */
export const isPairedDevice = (store: PersonStore, roomId: string): boolean =>
  readRecord(store, PAIRED + roomId, readEvent) !== null;

/** This device is somebody of its own in the room now. */
export const forgetPairedCredential = (store: PersonStore, roomId: string): void => store.remove(PAIRED + roomId);

export const keepPairedCredential = (store: PersonStore, roomId: string, credential: NostrEvent): void =>
  writeRecord(store, PAIRED + roomId, credential);

/** The credential that this device issued for itself when it was last in the room, while it is valid. */
export const ownCredential = (store: PersonStore, roomId: string, now: number): NostrEvent | null =>
  readOrRemove(store, OWN + roomId, (value) => validCredential(value, now));

/** Whose pass for the room lies here, also one that has run out. */
export const passHolder = (store: PersonStore, roomId: string): string | null =>
  (readRecord(store, PAIRED + roomId, readEvent) ?? readRecord(store, OWN + roomId, readEvent))?.pubkey ?? null;

function validCredential(value: unknown, now: number): NostrEvent | null {
  const credential = readEvent(value);
  return credential && credentialExpiry(credential) > now ? credential : null;
}

const readSealKeys = (value: unknown): readonly string[] | null =>
  Array.isArray(value) && value.every(isHexKey) ? value.slice(-MAX_SEAL_KEYS) : null;

/** Oldest first. Copies meant for an earlier credential still open with its key. */
export const ownSealKeys = (store: PersonStore, roomId: string): readonly Uint8Array[] =>
  (readRecord(store, SEALS + roomId, readSealKeys) ?? []).map(fromHex);

export function keepOwnCredential(
  store: PersonStore,
  roomId: string,
  credential: NostrEvent,
  sealSk?: Uint8Array,
): void {
  // the seal key first: a credential without it would ask others for copies that nobody can open
  if (sealSk) {
    const added = toHex(sealSk);
    const others = (readRecord(store, SEALS + roomId, readSealKeys) ?? []).filter((key) => key !== added);
    writeRecord(store, SEALS + roomId, [...others, added].slice(-MAX_SEAL_KEYS));
  }
  writeRecord(store, OWN + roomId, credential);
}

/** Of one room, or of all. */
export function forgetOwnCredentials(store: PersonStore, roomId?: string): void {
  const isMeant = (key: string) =>
    [OWN, SEALS].some((prefix) => (roomId === undefined ? key.startsWith(prefix) : key === prefix + roomId));
  for (const key of store.keys().filter(isMeant)) store.remove(key);
}
