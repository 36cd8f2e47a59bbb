import { type DBSchema, type IDBPDatabase, type OpenDBCallbacks, openDB } from 'idb';

/** What the window was asked to keep, after somebody had this browser forget everything. */
export class DatabaseErasedError extends Error {
  override readonly name = 'DatabaseErasedError';

  constructor() {
    super('What was saved here was erased. Load this page again to keep any.');
  }
}

/**
 * Gives the window's one connection, and opens another when it broke: on a full disk the engine closes it. Once somebody erased
 * the database it stays closed: nothing may be written into a browser that was told to forget.
 */
export function databaseConnection<Schema extends DBSchema>(
  name: string,
  version: number,
  upgrade: NonNullable<OpenDBCallbacks<Schema>['upgrade']>,
): () => Promise<IDBPDatabase<Schema>> {
  let opening: Promise<IDBPDatabase<Schema>> | null = null;
  let isErased = false;
  const reopenLater = () => {
    opening = null;
  };

  async function open(): Promise<IDBPDatabase<Schema>> {
    const database = await openDB<Schema>(name, version, {
      upgrade,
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
    if (isErased) throw new DatabaseErasedError();
    opening ??= open().catch((error) => {
      reopenLater();
      throw error;
    });
    return opening;
  };
}
