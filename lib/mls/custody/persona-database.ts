import type { DBSchema, IDBPDatabase } from 'idb';
import { databaseConnection } from '../../storage/database-connection.ts';
import { PersonaStorageError } from './types.ts';

/** No script can read them. */
export type PersonaKeys = {
  /** Opens the record. */
  readonly outer: CryptoKey;
  /** Opens the objects in it. Gone once they were cleared. */
  readonly inner?: CryptoKey;
};

export type KeptPersona = { readonly revision: string; readonly sealed: Uint8Array };

export interface PersonaSchema extends DBSchema {
  /** By the persona's row. The key that makes the rows' names lies under "names". */
  keys: { key: string; value: CryptoKey | PersonaKeys };
  /** They have megabytes: which one it is can be told by the index alone. */
  personas: { key: string; value: KeptPersona; indexes: { revision: string } };
  markers: { key: string; value: unknown };
}

export type PersonaDatabase = IDBPDatabase<PersonaSchema>;

export const PERSONA_DATABASE = 'quendle-mls-personas-v1';
export const STORES = ['keys', 'personas', 'markers'] as const;

/** Gives the window's one connection. */
export function personaDatabase(name: string): () => Promise<PersonaDatabase> {
  const connect = databaseConnection<PersonaSchema>(
    name,
    1,
    (fresh) => {
      fresh.createObjectStore('keys');
      fresh.createObjectStore('personas').createIndex('revision', 'revision');
      fresh.createObjectStore('markers');
    },
    { blocked: () => new PersonaStorageError('unavailable') },
  );
  return () =>
    connect().catch((cause: unknown) => {
      throw new PersonaStorageError('unavailable', { cause });
    });
}
