import { concatBytes, fromBase64url, fromUtf8, toBase64url, utf8, wipe } from '../../lib/crypto/bytes.ts';
import { deviceKey, KEYS, openWith, sealWith } from '../../lib/storage/device-key.ts';
import { openDatabase } from '../../lib/storage/open-database.ts';
import { type LoginStorage, OBRIN_LOGIN_KEYS } from './login-storage.ts';

/** Whoever has one of them can speak for this program to the person's signer. */
const SECRETS: readonly string[] = [
  OBRIN_LOGIN_KEYS.clientSk,
  OBRIN_LOGIN_KEYS.bunkerClientSk,
  OBRIN_LOGIN_KEYS.bunkerUri,
  OBRIN_LOGIN_KEYS.pendingRelayAuth,
];

const MARK = 'sealed.v1.';
const NONCE_BYTES = 12;
const DATABASE = 'quendle-login-device-key-v1';

/**
 * Keeps the secrets of a sign-in sealed in any storage, also where other programs of the profile can read it. One that
 * cannot be opened counts as absent: the person signs in again. One that lies there in the clear is sealed when it is read.
 */
export function sealedLoginStorage(inner: LoginStorage, key: () => Promise<CryptoKey> = openDeviceKey): LoginStorage {
  async function seal(name: string, text: string): Promise<string> {
    const plain = utf8(text);
    const { nonce, ciphertext } = await sealWith(await key(), plain, utf8(name));
    wipe(plain);
    return MARK + toBase64url(concatBytes(nonce, ciphertext));
  }

  async function open(name: string, text: string): Promise<string | null> {
    const deviceKey = await key();
    try {
      const box = fromBase64url(text.slice(MARK.length));
      const sealed = { nonce: box.subarray(0, NONCE_BYTES), ciphertext: box.subarray(NONCE_BYTES) };
      return fromUtf8(await openWith(deviceKey, sealed, utf8(name)));
    } catch {
      return null;
    }
  }

  async function sealKept(name: string, plain: string): Promise<void> {
    try {
      const sealed = await seal(name, plain);
      // Somebody may have signed in while this was being sealed.
      if ((await inner.get(name)) === plain) await inner.set(name, sealed);
    } catch (error) {
      console.warn(`[obrin-login] ${name} could not be sealed yet:`, error);
    }
  }

  return {
    async get(name) {
      const text = await inner.get(name);
      if (text === null || !SECRETS.includes(name)) return text;
      if (text.startsWith(MARK)) return open(name, text);
      await sealKept(name, text);
      return text;
    },
    set: async (name, text) => inner.set(name, SECRETS.includes(name) ? await seal(name, text) : text),
    remove: (name) => inner.remove(name),
  };
}

async function openDeviceKey(): Promise<CryptoKey> {
  const database = await openDatabase(DATABASE, 1, { upgrade: (fresh) => void fresh.createObjectStore(KEYS) });
  try {
    return await deviceKey(database);
  } finally {
    database.close();
  }
}
