import { type DBSchema, type IDBPDatabase, type IDBPTransaction, openDB } from 'idb';
import { ArchiveStorageError, type ArchiveStream } from '../../../lib/chat/archive-port.ts';

/** Made once for each browser profile. The engine never gives their bytes to a script. */
export type ArchiveKeys = {
  /** Seals what is kept. */
  readonly seal: CryptoKey;
  /** Makes the names under which it is kept. */
  readonly name: CryptoKey;
};

export type SealedEvent = {
  readonly key: string;
  readonly stream: string;
  readonly version: number;
  readonly nonce: ArrayBuffer;
  readonly ciphertext: ArrayBuffer;
};

/** A page of a stream's index, or its head. */
export type SealedPage = {
  readonly key: string;
  readonly stream: string;
  readonly nonce: ArrayBuffer;
  readonly bytes: ArrayBuffer;
  /** Another one after each writing. */
  readonly revision: string;
};

/** Without the keys it tells nothing about rooms, people or messages. */
interface ArchiveSchema extends DBSchema {
  keys: { key: string; value: ArchiveKeys };
  events: { key: string; value: SealedEvent; indexes: { stream: string; streamKey: [string, string] } };
  pages: { key: string; value: SealedPage; indexes: { stream: string } };
}

export type ArchiveDatabase = IDBPDatabase<ArchiveSchema>;
export type ArchiveTurn = IDBPTransaction<ArchiveSchema, ['pages', 'events'], 'readonly' | 'readwrite'>;

/** A stream within the open database. */
export type StoredStream = {
  readonly database: ArchiveDatabase;
  readonly keys: ArchiveKeys;
  readonly stream: ArchiveStream;
  /** Stands in every record of the stream. */
  readonly streamKey: string;
};

export const ARCHIVE_DATABASE = 'quendle-room-archive-v1';
const VERSION = 2;

/**
 * Gives the window's one connection, and opens another when it broke. Once somebody erased the archive it stays closed:
 * nothing may be written into a browser that was told to forget.
 */
export function archiveConnection(name: string): () => Promise<ArchiveDatabase> {
  let opening: Promise<ArchiveDatabase> | null = null;
  let isErased = false;
  const reopenLater = () => {
    opening = null;
  };

  async function open(): Promise<ArchiveDatabase> {
    const database = await openDB<ArchiveSchema>(name, VERSION, {
      upgrade(fresh, from, _to, turn) {
        if (from < 1) {
          fresh.createObjectStore('keys');
          fresh.createObjectStore('events', { keyPath: 'key' }).createIndex('stream', 'stream');
        }
        turn.objectStore('events').createIndex('streamKey', ['stream', 'key']);
        fresh.createObjectStore('pages', { keyPath: 'key' }).createIndex('stream', 'stream');
      },
      blocking(_version, next) {
        isErased = next === null;
        reopenLater();
        database.close();
      },
      terminated: reopenLater,
    });
    return database;
  }

  return async () => {
    if (isErased) throw new ArchiveStorageError('Saved history was erased. Load this page again to keep any.');
    opening ??= open().catch((error) => {
      reopenLater();
      throw error;
    });
    return opening;
  };
}
