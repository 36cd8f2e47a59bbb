import type { DBSchema, IDBPDatabase, OpenDBCallbacks } from 'idb';
import { openDatabase } from './open-database.ts';

/** Thrown to a window that still tries to write after this browser was told to forget everything. */
export class DatabaseErasedError extends Error {
  override readonly name = 'DatabaseErasedError';

  constructor() {
    super('What was saved here was erased. Load this page again to keep any.');
  }
}

export type DatabaseNews = {
  /** Another window has an older version open and does not close it. The returned error is thrown instead of waiting longer. */
  blocked?(): Error;
  /** Another window has opened a newer version, or erased the database. */
  closed?(): void;
};

/**
 * Returns the window's one connection, and opens another when it broke: the engine closes it when the disk is full. An erased
 * database stays closed, because nothing may be written in a browser that was told to forget.
 */
export function databaseConnection<Schema extends DBSchema>(
  name: string,
  version: number,
  upgrade: NonNullable<OpenDBCallbacks<Schema>['upgrade']>,
  news: DatabaseNews = {},
): () => Promise<IDBPDatabase<Schema>> {
  let opening: Promise<IDBPDatabase<Schema>> | null = null;
  let isErased = false;
  const reopenLater = () => {
    opening = null;
  };

  const open = () =>
    new Promise<IDBPDatabase<Schema>>((resolve, reject) => {
      let isGivenUp = false;
      const opened = openDatabase<Schema>(name, version, {
        upgrade,
        blocked() {
          if (!news.blocked) return;
          isGivenUp = true;
          reject(news.blocked());
        },
        blocking(_version, next, event) {
          isErased = next === null;
          reopenLater();
          (event.target as IDBDatabase).close();
          news.closed?.();
        },
        terminated: reopenLater,
      });
      // the database still opens later, when the caller has given up
      opened.then((database) => (isGivenUp ? database.close() : resolve(database)), reject);
    });

  return async () => {
    if (isErased) throw new DatabaseErasedError();
    opening ??= open().catch((error) => {
      reopenLater();
      throw error;
    });
    return opening;
  };
}
