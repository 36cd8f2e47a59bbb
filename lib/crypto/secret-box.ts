import { xchacha20poly1305 } from '@noble/ciphers/chacha.js';
import { concatBytes, randomBytes } from './bytes.ts';

const NONCE_BYTES = 24;

/** XChaCha20-Poly1305: the nonce, then the ciphertext. `context` is not hidden, but opening needs the same one. */
export function sealBytes(plain: Uint8Array, key: Uint8Array, context: Uint8Array): Uint8Array {
  const nonce = randomBytes(NONCE_BYTES);
  return concatBytes(nonce, xchacha20poly1305(key, nonce, context).encrypt(plain));
}

/** Throws when the bytes, the key or the context differ from those of the sealing. */
export function openBytes(box: Uint8Array, key: Uint8Array, context: Uint8Array): Uint8Array {
  return xchacha20poly1305(key, box.subarray(0, NONCE_BYTES), context).decrypt(box.subarray(NONCE_BYTES));
}
