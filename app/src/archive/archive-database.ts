import type { DBSchema, IDBPDatabase, IDBPTransaction } from 'idb';
import type { ArchiveStream } from '../../../lib/chat/archive-port.ts';
import { databaseConnection } from '../../../lib/storage/database-connection.ts';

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

/** The tables of the archive. Without the keys they tell nothing about rooms, people or messages. */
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

export const archiveConnection = (name: string): (() => Promise<ArchiveDatabase>) =>
  databaseConnection<ArchiveSchema>(name, VERSION, (fresh, from, _to, turn) => {
    if (from < 1) {
      fresh.createObjectStore('keys');
      fresh.createObjectStore('events', { keyPath: 'key' }).createIndex('stream', 'stream');
    }
    turn.objectStore('events').createIndex('streamKey', ['stream', 'key']);
    fresh.createObjectStore('pages', { keyPath: 'key' }).createIndex('stream', 'stream');
  });
