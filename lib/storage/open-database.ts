import { type DBSchema, type IDBPDatabase, type OpenDBCallbacks, openDB } from 'idb';
import { isFull } from './full-disk.ts';
import { makeSpace, withSpace } from './spare-database.ts';

/** The window's own event for a database that only a newer program can open, whichever part of the page has asked for it. */
export const DATABASE_TOO_NEW = 'quendle:database-too-new';

export const TOO_NEW =
  'A newer Quendle has been used on this device, and this one cannot open all that it keeps. Open the newer one. In a browser, load ' +
  'this page again.';

export class DatabaseTooNewError extends Error {
  override readonly name = 'DatabaseTooNewError';

  constructor(message = TOO_NEW) {
    super(message);
  }
}

/**
 * Opens a database of this origin, and tells the window when a newer program has been there. Without a version: as it stands. On a full disk,
 * what people can do without makes way for it.
 */
export async function openDatabase<Schema extends DBSchema | unknown = unknown>(
  name: string,
  version: number | undefined,
  callbacks: OpenDBCallbacks<Schema>,
): Promise<IDBPDatabase<Schema>> {
  try {
    // Chromium closes a database that meets a full disk, and opens it again only when there is space
    const database = await withSpace(() => openDB<Schema>(name, version, callbacks));
    // Firefox leaves it open, and refuses each change
    database.addEventListener('abort', ({ target }) => {
      if (isFull((target as IDBTransaction).error)) void makeSpace();
    });
    return database;
  } catch (error) {
    if ((error as Partial<Error> | null)?.name !== 'VersionError') throw error;
    globalThis.dispatchEvent?.(new Event(DATABASE_TOO_NEW));
    throw new DatabaseTooNewError();
  }
}
