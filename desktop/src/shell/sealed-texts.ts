import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import type { KeyStorage } from './shell.ts';

export const KEY_BYTES = 32;

/** Sealed data: this byte, the nonce, the tag, the encrypted text. */
const VERSION = 1;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
const TEXT_AT = 1 + NONCE_BYTES + TAG_BYTES;

/** Seals texts under a key that lies with the system's secrets. `read` gives it, and makes it the first time. */
export function sealUnder(read: () => Promise<Uint8Array>): KeyStorage {
  let key: Promise<Uint8Array> | undefined;

  const programKey = () => {
    key ??= read().catch((error) => {
      key = undefined; // a keyring can be unlocked later
      throw error;
    });
    return key;
  };

  return {
    available: () =>
      programKey().then(
        () => true,
        () => false,
      ),
    async seal(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv('aes-256-gcm', await programKey(), nonce);
      const sealed = [cipher.update(text, 'utf8'), cipher.final()];
      return new Uint8Array(Buffer.concat([Buffer.of(VERSION), nonce, cipher.getAuthTag(), ...sealed]));
    },
    async unseal(data) {
      if (data[0] !== VERSION || data.length < TEXT_AT) throw new Error('This was not sealed here');
      const decipher = createDecipheriv('aes-256-gcm', await programKey(), data.subarray(1, 1 + NONCE_BYTES));
      decipher.setAuthTag(data.subarray(1 + NONCE_BYTES, TEXT_AT));
      return Buffer.concat([decipher.update(data.subarray(TEXT_AT)), decipher.final()]).toString();
    },
  };
}
