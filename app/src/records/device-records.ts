import { isFiniteNumber, isHexKey, isRecord } from '../../../lib/check.ts';
import { fromHex, toHex, wipe } from '../../../lib/crypto/bytes.ts';
import { newSecretKey, publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { type NostrEvent, readEvent } from '../../../lib/nostr/event.ts';
import { credentialExpiry } from '../../../lib/room/credentials/device-credential.ts';
import { SELDOM_SECONDS } from '../../../lib/session/credential-directory.ts';
import { readAllRecords, readOrRemove, readRecord, writeRecord } from './records.ts';
import { loadSavedRoom } from './saved-room.ts';
import type { PersonStore } from './stores.ts';

/**
 * The records by which other members know this device in a room: its key, the credentials that vouch for it, and the keys that
 * open its copies.
 */

const DEVICE = 'quendle.device.';
const PAIRED = 'quendle.credential.';
const OWN = 'quendle.own-credential.';
const SEALS = 'quendle.own-seal.';

/** For so long, the room's keeper makes copies of new keys for this device, which open only with its key. */
const UNUSED_KEY_SECONDS = SELDOM_SECONDS;
/** This device's clock may be ahead for a while. */
const LONGEST_DOUBT_SECONDS = 30 * 24 * 60 * 60;
const MAX_SEAL_KEYS = 128;

/** A device's key in a room. */
type DeviceKey = {
  readonly sk: string;
  readonly at: Seconds;
  /** When it was first found unused for a year. */
  readonly oldAt?: Seconds;
  /** With which account this key is used. Earlier versions have not kept that. */
  readonly account?: string;
  /** The keys that it has there with other accounts. */
  readonly others?: Readonly<Record<string, string>>;
};

function readDeviceKey(value: unknown): DeviceKey | null {
  if (!isRecord(value) || typeof value.sk !== 'string' || !isFiniteNumber(value.at)) return null;
  const { at, oldAt, account, others } = value;
  const sk = value.sk.toLowerCase();
  if (!isHexKey(sk)) return null;
  return {
    sk,
    at,
    ...(isFiniteNumber(oldAt) && { oldAt }),
    ...(isHexKey(account) && { account }),
    ...(isRecord(others) && { others: Object.fromEntries(Object.entries(others).filter(isKeyOfOther)) }),
  };
}

const isKeyOfOther = (entry: [string, unknown]): entry is [string, string] => entry.every(isHexKey);

/**
 * Removes keys that were not used for a year, but not in the first 30 days that say so: the clock may be ahead for a while, and
 * without its keys this device would be a stranger in all its rooms.
 */
function dropUnusedKeys(store: PersonStore, now: number): void {
  for (const { id, value } of readAllRecords(store, DEVICE, readDeviceKey)) {
    if (!value) store.remove(DEVICE + id);
    else if (value.at + UNUSED_KEY_SECONDS <= now) {
      const oldAt = Math.min(value.oldAt ?? now, now);
      if (oldAt + LONGEST_DOUBT_SECONDS > now || isStillNeeded(store, id)) noteOld(store, id, value, oldAt);
      else store.remove(DEVICE + id);
    }
  }
}

/** Without it, what was half written in the room cannot be opened, nor be deleted what was sent to a room that is to destroy itself. */
const isStillNeeded = (store: PersonStore, roomId: string): boolean =>
  loadSavedRoom(store, roomId)?.destruct === true ||
  store.keys().some((name) => name.startsWith(`quendle.draft.v1.${roomId}.`));

function noteOld(store: PersonStore, roomId: string, key: DeviceKey, oldAt: Seconds): void {
  if (key.oldAt === oldAt) return;
  try {
    writeRecord(store, DEVICE + roomId, { ...key, oldAt });
  } catch {
    // a full disk keeps no person out of the room that they open, and the next visit looks again
  }
}

/**
 * This device's key in the room. It stays the same until the room was not opened for a year. Times are whole seconds. A caller with an open
 * session names its `device`: another window may have gone in with another account since, and so with another key.
 */
export function roomDeviceKey(store: PersonStore, roomId: string, now: Seconds, device?: string): Uint8Array {
  dropUnusedKeys(store, now);
  const kept = readRecord(store, DEVICE + roomId, readDeviceKey);
  const secretKey = kept ? fromHex(kept.sk) : newSecretKey();
  writeRecord(store, DEVICE + roomId, { ...kept, sk: toHex(secretKey), at: now, oldAt: undefined });
  const others = device === undefined ? [] : otherDeviceKeys(store, roomId);
  const wanted = others.find((sk) => publicKeyOf(sk) === device) ?? secretKey;
  for (const sk of [secretKey, ...others]) if (sk !== wanted) wipe(sk);
  return wanted;
}

/** This device's key in the room, for a caller who only looks into it: this makes no key, and none lasts longer for it. */
export function keptDeviceKey(store: PersonStore, roomId: string, now: number): Uint8Array | null {
  const kept = readRecord(store, DEVICE + roomId, readDeviceKey);
  return kept && kept.at + UNUSED_KEY_SECONDS > now ? fromHex(kept.sk) : null;
}

/** This device's last key in the room, however old: it still deletes what it has written. */
export function lastDeviceKey(store: PersonStore, roomId: string): Uint8Array | null {
  const kept = readRecord(store, DEVICE + roomId, readDeviceKey);
  return kept && fromHex(kept.sk);
}

/** With which account the device's key in the room has been used. Null where nothing tells. */
export function accountOfDeviceKey(store: PersonStore, roomId: string): string | null {
  const { account } = readRecord(store, DEVICE + roomId, readDeviceKey) ?? {};
  return account ?? passHolder(store, roomId) ?? loadSavedRoom(store, roomId)?.joinedAs ?? null;
}

/** The keys that the device has in the room with other accounts than the present one. */
export const otherDeviceKeys = (store: PersonStore, roomId: string): readonly Uint8Array[] =>
  Object.values(readRecord(store, DEVICE + roomId, readDeviceKey)?.others ?? {}).map(fromHex);

/** The accounts with which these keys are used. */
export const otherDeviceAccounts = (store: PersonStore, roomId: string): readonly string[] =>
  Object.keys(readRecord(store, DEVICE + roomId, readDeviceKey)?.others ?? {});

/**
 * From now on the device has the key that it had with the account `to`, or a new one. The present key stays for `from`, which has used it.
 */
export function changeDeviceKey(
  store: PersonStore,
  roomId: string,
  { from, to }: { readonly from: string; readonly to: string },
): void {
  const kept = readRecord(store, DEVICE + roomId, readDeviceKey);
  if (!kept) return;
  const { [to]: sk = toHex(newSecretKey()), ...others } = kept.others ?? {};
  writeRecord(store, DEVICE + roomId, { sk, at: kept.at, account: to, others: { ...others, [from]: kept.sk } });
}

/** The device's present key in the room is this account's from now on. */
export function noteDeviceAccount(store: PersonStore, roomId: string, account: string): void {
  const kept = readRecord(store, DEVICE + roomId, readDeviceKey);
  if (kept && kept.account !== account) writeRecord(store, DEVICE + roomId, { ...kept, account });
}

/** Keeps the key by which the device is known in a room already. */
export function keepDeviceKey(store: PersonStore, roomId: string, secretKey: Uint8Array, now: number): void {
  const kept = keptDeviceKey(store, roomId, now);
  if (!kept || toHex(kept) !== toHex(secretKey)) writeRecord(store, DEVICE + roomId, { sk: toHex(secretKey), at: now });
}

/** The credential that a person's other device gave to this one, while it is valid. */
export const pairedCredential = (store: PersonStore, roomId: string, now: number): NostrEvent | null =>
  readRecord(store, PAIRED + roomId, (value) => validCredential(value, now));

/**
 * Whether a person's other device has added this one to the room, also when the credential has run out: no member should become
 * another person there unasked.
 */
export const isPairedDevice = (store: PersonStore, roomId: string): boolean =>
  readRecord(store, PAIRED + roomId, readEvent) !== null;

/** Forgets the credential from the person's other device, because this one has its own standing in the room now. */
export const forgetPairedCredential = (store: PersonStore, roomId: string): void => store.remove(PAIRED + roomId);

export const keepPairedCredential = (store: PersonStore, roomId: string, credential: NostrEvent): void =>
  writeRecord(store, PAIRED + roomId, credential);

/** The credential that this device issued for itself when it was last in the room, while it is valid. */
export const ownCredential = (store: PersonStore, roomId: string, now: number): NostrEvent | null =>
  readOrRemove(store, OWN + roomId, (value) => validCredential(value, now));

/** The participant whose pass for the room lies here, also one that has run out. */
export const passHolder = (store: PersonStore, roomId: string): string | null =>
  (readRecord(store, PAIRED + roomId, readEvent) ?? readRecord(store, OWN + roomId, readEvent))?.pubkey ?? null;

function validCredential(value: unknown, now: number): NostrEvent | null {
  const credential = readEvent(value);
  return credential && credentialExpiry(credential) > now ? credential : null;
}

const readSealKeys = (value: unknown): readonly string[] | null =>
  Array.isArray(value) && value.every(isHexKey) ? value.slice(-MAX_SEAL_KEYS) : null;

/** The device's seal keys in the room, oldest first. Copies meant for an earlier credential still open with its key. */
export const ownSealKeys = (store: PersonStore, roomId: string): readonly Uint8Array[] =>
  (readRecord(store, SEALS + roomId, readSealKeys) ?? []).map(fromHex);

export function keepOwnCredential(
  store: PersonStore,
  roomId: string,
  credential: NostrEvent,
  sealSk?: Uint8Array,
): void {
  // the seal key is written first: a credential without it would ask others for copies that this device cannot open
  if (sealSk) {
    const added = toHex(sealSk);
    const others = (readRecord(store, SEALS + roomId, readSealKeys) ?? []).filter((key) => key !== added);
    writeRecord(store, SEALS + roomId, [...others, added].slice(-MAX_SEAL_KEYS));
  }
  writeRecord(store, OWN + roomId, credential);
}

/** Forgets the credentials that this device issued for itself, in one room or in all. */
export function forgetOwnCredentials(store: PersonStore, roomId?: string): void {
  const isMeant = (key: string) =>
    [OWN, SEALS].some((prefix) => (roomId === undefined ? key.startsWith(prefix) : key === prefix + roomId));
  for (const key of store.keys().filter(isMeant)) store.remove(key);
}

/** The person of this account leaves the device. Those whose other devices have added it, too, stay in their rooms. */
export function forgetPasses(store: PersonStore, account: string): void {
  forgetOwnCredentials(store);
  for (const { id, value } of readAllRecords(store, PAIRED, readEvent)) {
    if (value?.pubkey === account) forgetPairedCredential(store, id);
  }
}
