import { isHexKeyInAnyCase } from '../check.ts';
import { randomBytes, toHex } from '../crypto/bytes.ts';
import { hkdfSha256, hmacSha256 } from '../crypto/hash.ts';
import { LABEL_NAMESPACE, LABELS } from './labels.ts';

/**
 * Derives everything that a room needs from one 32-byte secret: an identifier, by which relays find its events, and a key that
 * seals them. The identifier does not reveal the key.
 */
export type ScopeKey = {
  /** 64 lower-case hex digits. */
  readonly id: string;
  readonly key: Uint8Array;
};

export type RoomKeys = { readonly roomId: string; readonly roomKey: Uint8Array };

/** A room's keys from one rekey to the next. Epoch 0 has the room's own keys. */
export type EpochKey = ScopeKey & { readonly epoch: number };

export const MAX_EPOCH = 1_000_000;
/** In UTF-16 code units. */
const MAX_CHANNEL_NAME_LENGTH = 64;

const KEY_BYTES = 32;
const SCOPED_LABEL_PATTERN = /^[a-z0-9-]{1,64}\/v[0-9]{1,9}\/[\x21-\x7e]{1,200}$/;

/** The holder of this secret can read the room from its beginning. */
export const generateRoomSecret = (): Uint8Array => randomBytes(KEY_BYTES);

export function deriveRoom(roomSecret: Uint8Array): RoomKeys {
  requireKey(roomSecret, 'room secret');
  return {
    roomId: toHex(hkdfSha256(roomSecret, LABELS.roomId)),
    roomKey: hkdfSha256(roomSecret, LABELS.roomKey),
  };
}

/** `secret` is the epoch's own secret, or for epoch 0 the room's. */
export function deriveEpoch({ secret, epoch }: { readonly secret: Uint8Array; readonly epoch: number }): EpochKey {
  requireKey(secret, 'epoch secret');
  if (!isEpoch(epoch)) throw new Error('epoch must be a small non-negative integer');
  if (epoch === 0) {
    const { roomId, roomKey } = deriveRoom(secret);
    return { epoch, id: roomId, key: roomKey };
  }
  return {
    epoch,
    id: toHex(hkdfSha256(secret, `${LABELS.epochId}/${epoch}`)),
    key: hkdfSha256(secret, `${LABELS.epochKey}/${epoch}`),
  };
}

/** Without a name, the channel is the room or epoch itself. */
export function deriveChannel({ id, key }: ScopeKey, name?: string): ScopeKey {
  // a copy, so that the caller may wipe the result in either case
  if (name === undefined) return { id, key: key.slice() };
  if (name.length === 0 || name.length > MAX_CHANNEL_NAME_LENGTH) throw new Error('channel name out of range');
  return {
    id: toHex(hkdfSha256(key, `${LABELS.channelId}/${name}`)),
    key: hkdfSha256(key, `${LABELS.channelKey}/${name}`),
  };
}

/** Encrypts the media of a call: for one sending device, or with a key that all senders share. */
export function deriveMediaKey(epochKey: Uint8Array, senderDevice?: string): Uint8Array {
  requireKey(epochKey, 'room key');
  if (senderDevice === undefined) return hkdfSha256(epochKey, LABELS.mediaKey);
  if (!isHexKeyInAnyCase(senderDevice)) throw new Error('sender device must be a 32-byte hex pubkey');
  return hkdfSha256(epochKey, `${LABELS.mediaKey}/${senderDevice.toLowerCase()}`);
}

/** Keys of an application inside the room, such as one board. Its labels can never equal those of the room protocol. */
export function deriveScoped({ key }: Pick<ScopeKey, 'key'>, label: string): ScopeKey {
  if (label.startsWith(LABEL_NAMESPACE)) {
    throw new Error("a scoped label may not start with this kit's own protocol namespace");
  }
  if (!SCOPED_LABEL_PATTERN.test(label)) {
    throw new Error('scoped label must match ^[a-z0-9-]{1,64}/v[0-9]{1,9}/[\\x21-\\x7e]{1,200}$');
  }
  requireKey(key, 'epoch key');
  return { id: toHex(hkdfSha256(key, `${label}/id`)), key: hkdfSha256(key, `${label}/key`) };
}

export function deriveEpochRequestKey(roomKey: Uint8Array): Uint8Array {
  requireKey(roomKey, 'room key');
  return hkdfSha256(roomKey, LABELS.epochRequestKey);
}

export function deriveMemberEpochRequestKey(roomKey: Uint8Array): Uint8Array {
  requireKey(roomKey, 'room key');
  return hkdfSha256(roomKey, LABELS.memberEpochRequestKey);
}

/**
 * A commitment to an epoch's secret. A device that gets the secret later can check it, and the commitment alone does not reveal
 * it.
 */
export function epochCommitment(roomId: string, epoch: number, epochSecret: Uint8Array): string {
  if (!isHexKeyInAnyCase(roomId)) throw new Error('room id must be 32-byte hex');
  if (!Number.isSafeInteger(epoch) || epoch < 1) throw new Error('only an epoch after 0 has a commitment');
  requireKey(epochSecret, 'epoch secret');
  return toHex(hmacSha256(epochSecret, `${LABELS.epochCommitment}:${roomId.toLowerCase()}:${epoch}`));
}

export const isEpoch = (value: unknown): value is number =>
  Number.isSafeInteger(value) && (value as number) >= 0 && (value as number) <= MAX_EPOCH;

function requireKey(bytes: Uint8Array, what: string): void {
  if (bytes.length !== KEY_BYTES) throw new Error(`${what} must be 32 bytes`);
}
