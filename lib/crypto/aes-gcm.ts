import { gcm } from '@noble/ciphers/aes.js';
import { wipe } from './bytes.ts';

/** AES-256-GCM with a 12-byte nonce. The 16-byte tag stands at the end of the sealed bytes. */

export const GCM_TAG_BYTES = 16;

/** `context` is not hidden, but opening needs the same one. */
export const sealAesGcm = (plain: Uint8Array, key: Uint8Array, nonce: Uint8Array, context: Uint8Array): Uint8Array =>
  gcm(key, nonce, context).encrypt(plain);

/** Throws when the bytes, the key or the context differ from those of the sealing. */
export const openAesGcm = (sealed: Uint8Array, key: Uint8Array, nonce: Uint8Array, context: Uint8Array): Uint8Array =>
  gcm(key, nonce, context).decrypt(sealed);

type Bytes = Uint8Array<ArrayBuffer>;

/**
 * AES-GCM by the engine, which is several times as fast. It copies the bytes before it returns, so the caller may reuse the
 * memory at once.
 */
export type AesGcm = {
  seal(plain: Bytes, nonce: Bytes, context: Bytes): Promise<Bytes>;
  open(sealed: Bytes, nonce: Bytes, context: Bytes): Promise<Bytes>;
};

export async function startAesGcm(secret: Uint8Array): Promise<AesGcm> {
  const copy = new Uint8Array(secret);
  const imported = crypto.subtle.importKey('raw', copy, 'AES-GCM', false, ['encrypt', 'decrypt']);
  wipe(copy);
  const key = await imported;
  const by = (iv: Bytes, additionalData: Bytes) => ({ name: 'AES-GCM', iv, additionalData });
  return {
    seal: async (plain, nonce, context) => new Uint8Array(await crypto.subtle.encrypt(by(nonce, context), key, plain)),
    open: async (sealed, nonce, context) =>
      new Uint8Array(await crypto.subtle.decrypt(by(nonce, context), key, sealed)),
  };
}
