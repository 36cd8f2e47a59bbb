import type { IDBPDatabase } from 'idb';
import { randomBytes } from '../crypto/bytes.ts';

/** A key that belongs to this browser profile: the engine never gives its bytes to a script. */

/** The object store of a database that holds its key. */
export const KEYS = 'keys';
const NAME = 'device';
const NONCE_BYTES = 12;

export type SealedBytes = { readonly nonce: Uint8Array; readonly ciphertext: Uint8Array };

export async function keptDeviceKey(database: IDBPDatabase): Promise<CryptoKey | null> {
  const kept = (await database.get(KEYS, NAME)) as { readonly key: CryptoKey } | undefined;
  return kept?.key ?? null;
}

/** The kept key, or one that is made now. Windows that ask side by side get the same. */
export async function deviceKey(database: IDBPDatabase): Promise<CryptoKey> {
  const kept = await keptDeviceKey(database);
  if (kept) return kept;
  const key = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt']);
  // on the disk before anything that needs it
  const turn = database.transaction(KEYS, 'readwrite', { durability: 'strict' });
  const first = await turn.store.get(NAME);
  if (!first) await turn.store.put({ key }, NAME);
  await turn.done;
  return first?.key ?? key;
}

/** Opens again only with the same key and purpose. */
export async function sealWith(key: CryptoKey, plain: Uint8Array, purpose: Uint8Array): Promise<SealedBytes> {
  const nonce = randomBytes(NONCE_BYTES);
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
