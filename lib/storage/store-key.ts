import type { DBSchema } from 'idb';
import { randomBytes } from '../crypto/bytes.ts';
import { openDatabase } from './open-database.ts';

/** The stored form of the key that seals this origin's records. Only this browser profile can unwrap it. */
export type WrappedKey = {
  /** An AES-GCM key. The engine never gives its bytes to a script. */
  readonly deviceKey: CryptoKey;
  readonly nonce: Uint8Array<ArrayBuffer>;
  readonly wrapped: ArrayBuffer;
};

interface Schema extends DBSchema {
  keys: { key: string; value: WrappedKey };
}

export const STORE_KEY_DATABASE = 'quendle-store-key-v1';
const NAME = 'store-key';
const KEY_BYTES = 32;
const NONCE_BYTES = 12;

/** There are records, but the key that opens them is missing. */
export class StoreKeyLostError extends Error {
  override readonly name = 'StoreKeyLostError';

  constructor() {
    super('The key to what this device keeps for Quendle is gone.');
  }
}

/**
 * Returns the key. Creates it when this origin has none and `hasSealedRecords` says that no records need a lost one. Throws in
 * a browser that keeps no data.
 */
export async function openStoreKey(hasSealedRecords: () => Promise<boolean>): Promise<Uint8Array> {
  const database = await openDatabase<Schema>(STORE_KEY_DATABASE, 1, {
    upgrade: (fresh) => void fresh.createObjectStore('keys'),
  });
  try {
    const kept = await database.get('keys', NAME);
    if (kept) return await unwrapKey(kept);

    const hasRecords = await hasSealedRecords();
    const made = await makeWrappedKey();
    // Several pages may start at the same time. Writing transactions run one after the other, so all pages use the first one's
    // key. It must be on the disk before any data that needs it.
    const turn = database.transaction('keys', 'readwrite', { durability: 'strict' });
    const first = await turn.store.get(NAME);
    const lost = !first && hasRecords;
    if (!first && !lost) await turn.store.put(made, NAME);
    await turn.done;
    if (lost) throw new StoreKeyLostError();
    return await unwrapKey(first ?? made);
  } finally {
    database.close();
  }
}

export async function makeWrappedKey(): Promise<WrappedKey> {
  const deviceKey = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt']);
  const nonce = randomBytes(NONCE_BYTES) as Uint8Array<ArrayBuffer>;
  const storeKey = randomBytes(KEY_BYTES) as Uint8Array<ArrayBuffer>;
  const wrapped = await crypto.subtle.encrypt({ name: 'AES-GCM', iv: nonce }, deviceKey, storeKey);
  storeKey.fill(0);
  return { deviceKey, nonce, wrapped };
}

export const unwrapKey = async ({ deviceKey, nonce, wrapped }: WrappedKey) =>
  new Uint8Array(await crypto.subtle.decrypt({ name: 'AES-GCM', iv: nonce }, deviceKey, wrapped));
