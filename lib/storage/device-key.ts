import type { IDBPDatabase } from 'idb';
import { randomBytes } from '../crypto/bytes.ts';

/** A key that belongs to this browser profile. The engine never gives its bytes to a script. */

/** The object store in which a database holds its key. */
export const KEYS = 'keys';
const NAME = 'device';
const NONCE_BYTES = 12;

export type SealedBytes = { readonly nonce: Uint8Array; readonly ciphertext: Uint8Array };

/** Returns the keys that `firstKeys` has stored. */
export const keptKeys = <Keys>(database: IDBPDatabase): Promise<Keys | undefined> => database.get(KEYS, NAME);

/** Stores these keys, unless another window was faster: then all windows use that window's keys. */
export async function firstKeys<Keys>(database: IDBPDatabase, made: Keys): Promise<Keys> {
  // the keys must be on the disk before any data that needs them
  const turn = database.transaction(KEYS, 'readwrite', { durability: 'strict' });
  const first: Keys | undefined = await turn.store.get(NAME);
  if (!first) await turn.store.put(made, NAME);
  await turn.done;
  return first ?? made;
}

type KeptKey = { readonly key: CryptoKey };

export const keptDeviceKey = async (database: IDBPDatabase): Promise<CryptoKey | null> =>
  (await keptKeys<KeptKey>(database))?.key ?? null;

/** Returns the stored key, or creates one. */
export const deviceKey = async (database: IDBPDatabase): Promise<CryptoKey> =>
  (await keptDeviceKey(database)) ?? (await firstKeys<KeptKey>(database, { key: await makeSealingKey() })).key;

export const makeSealingKey = (): Promise<CryptoKey> =>
  crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt']);

/** Opening needs the same key and purpose. Only tests pass a nonce, because none may be used twice. */
export async function sealWith(
  key: CryptoKey,
  plain: Uint8Array,
  purpose: Uint8Array,
  nonce = randomBytes(NONCE_BYTES),
): Promise<SealedBytes> {
  const ciphertext = await crypto.subtle.encrypt(algorithm(nonce, purpose), key, plain as BufferSource);
  return { nonce, ciphertext: new Uint8Array(ciphertext) };
}

export async function openWith(
  key: CryptoKey,
  { nonce, ciphertext }: SealedBytes,
  purpose: Uint8Array,
): Promise<Uint8Array> {
  if (nonce.length !== NONCE_BYTES) throw new Error('This is no sealed record.');
  return new Uint8Array(await crypto.subtle.decrypt(algorithm(nonce, purpose), key, ciphertext as BufferSource));
}

const algorithm = (nonce: Uint8Array, purpose: Uint8Array) => ({
  name: 'AES-GCM',
  iv: nonce as BufferSource,
  additionalData: purpose as BufferSource,
});
