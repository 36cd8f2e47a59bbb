import { isRecord } from '../check.ts';
import { utf8 } from '../crypto/bytes.ts';
import type { Lock } from '../flow/lock.ts';
import { deviceKey, KEYS, keptDeviceKey, openWith, type SealedBytes, sealWith } from './device-key.ts';
import { openDatabase } from './open-database.ts';

/**
 * One record in a database of its own, sealed with a key that no script can read. Changes read and write the record within one
 * turn, so that windows never undo each other's changes.
 */
export interface SealedRecordStore {
  /** Runs the work while no other window uses the record. */
  inTurn<T>(work: (record: SealedRecord) => Promise<T>): Promise<T>;
}

/** Only valid during its turn. */
export interface SealedRecord {
  /** Null when there is no record. Throws `UnreadableRecordError` when it cannot be opened. The caller wipes the bytes. */
  read(): Promise<Uint8Array | null>;
  /** Replaces the whole record. When this throws, the record is unchanged. */
  write(plain: Uint8Array): Promise<void>;
  /** Removes the record and its key. */
  erase(): Promise<void>;
}

export class UnreadableRecordError extends Error {
  override readonly name = 'UnreadableRecordError';
}

export type SealedRecordNeeds = {
  /** Names the database and its lock. */
  readonly name: string;
  /** Sealed with the record, so that a record from another store does not open here. */
  readonly purpose: string;
  readonly mostBytes: number;
  readonly lock: Lock;
};

/** By how many bytes sealing makes a record longer. */
export const SEAL_BYTES = 16;

const RECORDS = 'records';
const ACTIVE = 'active';
const VERSION = 1;

export function createSealedRecordStore(needs: SealedRecordNeeds): SealedRecordStore {
  const { name, lock, mostBytes } = needs;
  const purpose = utf8(needs.purpose);

  const open = () =>
    openDatabase(name, 1, {
      upgrade(fresh) {
        fresh.createObjectStore(KEYS);
        fresh.createObjectStore(RECORDS, { keyPath: 'key' });
      },
    });

  return {
    inTurn: (work) =>
      lock(`${name}:custody`, async () => {
        const database = await open();
        try {
          return await work({
            async read() {
              const kept: unknown = await database.get(RECORDS, ACTIVE);
              if (kept === undefined) return null;
              const key = await keptDeviceKey(database);
              const sealed = readSealed(kept, mostBytes);
              if (!key || !sealed) throw new UnreadableRecordError('This sealed record is malformed.');
              return openWith(key, sealed, purpose).catch(() => {
                throw new UnreadableRecordError('This sealed record cannot be opened.');
              });
            },
            async write(plain) {
              if (plain.length + SEAL_BYTES > mostBytes) throw new Error('This record is too long to be kept.');
              const sealed = await sealWith(await deviceKey(database), plain, purpose);
              const turn = database.transaction(RECORDS, 'readwrite', { durability: 'strict' });
              await turn.store.put({ key: ACTIVE, version: VERSION, ...sealed });
              await turn.done;
            },
            async erase() {
              const turn = database.transaction([KEYS, RECORDS], 'readwrite');
              await Promise.all([turn.objectStore(KEYS).clear(), turn.objectStore(RECORDS).clear(), turn.done]);
            },
          });
        } finally {
          database.close();
        }
      }),
  };
}

function readSealed(value: unknown, mostBytes: number): SealedBytes | null {
  if (!isRecord(value) || value.version !== VERSION) return null;
  const { nonce, ciphertext } = value;
  if (!isBytes(nonce) || !isBytes(ciphertext) || ciphertext.length > mostBytes) return null;
  return { nonce, ciphertext };
}

const isBytes = (value: unknown): value is Uint8Array => ArrayBuffer.isView(value);
