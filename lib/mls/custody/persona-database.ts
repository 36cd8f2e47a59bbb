import type { DBSchema, IDBPDatabase } from 'idb';
import { databaseConnection } from '../../storage/database-connection.ts';
import { PersonaStorageError } from './types.ts';

/** No script can read them. */
export type PersonaKeys = {
  /** Opens the record. */
  readonly outer: CryptoKey;
  /** Opens its objects. Gone once they were cleared. */
  readonly inner?: CryptoKey;
};

export type KeptPersona = { readonly revision: string; readonly sealed: Uint8Array };

export interface PersonaSchema extends DBSchema {
  /** The keys of each persona, by its row. The key that makes the rows' names lies under "names". */
  keys: { key: string; value: CryptoKey | PersonaKeys };
  /** The record of each persona. One from before version 2 has megabytes, so the index alone tells its revision. */
  personas: { key: string; value: KeptPersona; indexes: { revision: string } };
  /** What a record names, by its row and that name. */
  objects: { key: [row: string, name: string]; value: Uint8Array };
  markers: { key: string; value: unknown };
}

export type PersonaDatabase = IDBPDatabase<PersonaSchema>;

export const PERSONA_DATABASE = 'quendle-mls-personas-v1';
export const STORES = ['keys', 'personas', 'objects', 'markers'] as const;

/** Gives the window's one connection. */
export function personaDatabase(name: string): () => Promise<PersonaDatabase> {
  const connect = databaseConnection<PersonaSchema>(
    name,
    2,
    (database, before) => {
      if (before < 1) {
        database.createObjectStore('keys');
        database.createObjectStore('personas').createIndex('revision', 'revision');
        database.createObjectStore('markers');
      }
      database.createObjectStore('objects');
    },
    { blocked: () => new PersonaStorageError('unavailable') },
  );
  return () =>
    connect().catch((cause: unknown) => {
      throw new PersonaStorageError('unavailable', { cause });
    });
}
