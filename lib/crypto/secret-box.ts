import { xchacha20poly1305 } from '@noble/ciphers/chacha.js';
import { concatBytes, randomBytes } from './bytes.ts';

const NONCE_BYTES = 24;

/** XChaCha20-Poly1305: nonce, then ciphertext. `context` is not hidden, but opening needs the very same. */
export function sealBytes(plain: Uint8Array, key: Uint8Array, context: Uint8Array): Uint8Array {
  const nonce = randomBytes(NONCE_BYTES);
  return concatBytes(nonce, xchacha20poly1305(key, nonce, context).encrypt(plain));
}

/** Throws when anything differs from what was sealed. */
export function openBytes(box: Uint8Array, key: Uint8Array, context: Uint8Array): Uint8Array {
  return xchacha20poly1305(key, box.subarray(0, NONCE_BYTES), context).decrypt(box.subarray(NONCE_BYTES));
}
