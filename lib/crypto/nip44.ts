import { chacha20 } from '@noble/ciphers/chacha.js';
import { equalBytes } from '@noble/ciphers/utils.js';
import { expand } from '@noble/hashes/hkdf.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { v2 } from 'nostr-tools/nip44';
import { isRecord } from '../check.ts';
import { concatBytes, fromBinary } from './bytes.ts';
import { hmacSha256 } from './hash.ts';

/** NIP-44 version 2. The keys of rooms, epochs and channels are used as conversation keys directly. */

/** The key that two people share. Both sides derive the same one. */
export const conversationKey = (secretKey: Uint8Array, pubkey: string): Uint8Array =>
  v2.utils.getConversationKey(secretKey, pubkey);

/** Only tests pass a nonce. */
export const encryptNip44 = (text: string, key: Uint8Array, nonce?: Uint8Array): string => v2.encrypt(text, key, nonce);

/** Throws when the payload is damaged or meant for another key. */
export const decryptNip44 = (payload: string, key: Uint8Array): string => v2.decrypt(payload, key);

/**
 * The keys of one payload. They open no other one that was sealed with the same conversation key, because the standard derives new ones for
 * each.
 */
export const messageKeys = (payload: string, key: Uint8Array): Uint8Array =>
  expand(sha256, key, readPayload(payload).nonce, 76);

/** Throws when the payload is damaged, or the keys are those of another one. */
export function decryptWithMessageKeys(payload: string, keys: Uint8Array): string {
  const { nonce, sealed, mac } = readPayload(payload);
  if (!equalBytes(hmacSha256(keys.subarray(44), concatBytes(nonce, sealed)), mac)) throw new Error('invalid MAC');
  return v2.utils.unpad(chacha20(keys.subarray(0, 32), keys.subarray(32, 44), sealed));
}

function readPayload(payload: string) {
  const bytes = fromBinary(atob(payload));
  if (bytes[0] !== 2 || bytes.length < 99) throw new Error('unknown encryption version');
  return { nonce: bytes.subarray(1, 33), sealed: bytes.subarray(33, -32), mac: bytes.subarray(-32) };
}

/** Opens a sealed JSON object. Null when it is damaged, sealed with another key, or not an object. */
export function openNip44Object(payload: string, key: Uint8Array): Readonly<Record<string, unknown>> | null {
  try {
    const value: unknown = JSON.parse(decryptNip44(payload, key));
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}
