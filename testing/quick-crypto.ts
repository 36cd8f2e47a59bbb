import { fromHex, toHex } from '../lib/crypto/bytes.ts';
import { sha256 } from '../lib/crypto/hash.ts';
import { parseJson } from '../lib/parse-json.ts';

/**
 * Stands in for `nostr-keys.ts`, `nip44.ts` and `secret-box.ts` of `lib/crypto/` in tests that play thousands of histories. It costs next to
 * nothing, and is worth as much: keys fit together as real ones do, and whoever has the wrong one opens nothing, but only
 * because nobody looks.
 */

export const newSecretKey = (): Uint8Array => crypto.getRandomValues(new Uint8Array(32));

export const isSecretKey = (bytes: Uint8Array): boolean => bytes.length === 32;

export const secretKeyFrom = (bytes: Uint8Array): Uint8Array => bytes;

export const publicKeyOf = (secretKey: Uint8Array): string => toHex(sha256(secretKey));

export const isXOnlyPubkey = (text: string): boolean => /^[0-9a-f]{64}$/i.test(text);

export const signDigest = (digest: Uint8Array, secretKey: Uint8Array): string =>
  signatureOf(digest, publicKeyOf(secretKey));

export const verifyDigest = (signature: string, digest: Uint8Array, pubkey: string): boolean =>
  signature === signatureOf(digest, pubkey);

const signatureOf = (digest: Uint8Array, pubkey: string): string => toHex(digest) + pubkey;

export const conversationKey = (secretKey: Uint8Array, pubkey: string): Uint8Array =>
  sha256([publicKeyOf(secretKey), pubkey].sort().join());

/** Looks like version 2, for readers that look before they ask for the key. */
export const encryptNip44 = (text: string, key: Uint8Array): string =>
  Buffer.from(`\u0002${toHex(key)}${text}`).toString('base64');

export function decryptNip44(payload: string, key: Uint8Array): string {
  const opened = Buffer.from(payload, 'base64').toString();
  if (!opened.startsWith(`\u0002${toHex(key)}`)) throw new Error('invalid MAC');
  return opened.slice(65);
}

export const messageKeys = (payload: string, key: Uint8Array): Uint8Array => sha256(toHex(key) + payload);

export function decryptWithMessageKeys(payload: string, keys: Uint8Array): string {
  const key = fromHex(Buffer.from(payload, 'base64').toString().slice(1, 65));
  if (toHex(messageKeys(payload, key)) !== toHex(keys)) throw new Error('invalid MAC');
  return decryptNip44(payload, key);
}

export function openNip44Object(payload: string, key: Uint8Array): unknown {
  try {
    return parseJson(decryptNip44(payload, key));
  } catch {
    return null;
  }
}

export const sealBytes = (plain: Uint8Array): Uint8Array => plain.slice();

export const openBytes = (box: Uint8Array): Uint8Array => box.slice();
