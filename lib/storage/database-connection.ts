import { type DBSchema, type IDBPDatabase, type OpenDBCallbacks, openDB } from 'idb';

/** What the window was asked to keep, after somebody had this browser forget everything. */
export class DatabaseErasedError extends Error {
  override readonly name = 'DatabaseErasedError';

  constructor() {
    super('What was saved here was erased. Load this page again to keep any.');
  }
}

export type DatabaseNews = {
  /** Another window has an older version open and does not let go. What this gives is thrown, instead of waiting on. */
  blocked?(): Error;
  /** Another window has a newer version, or erased the database. */
  closed?(): void;
};

/**
 * Gives the window's one connection, and opens another when it broke: on a full disk the engine closes it. Once somebody erased
 * the database it stays closed: nothing may be written into a browser that was told to forget.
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
      const opened = openDB<Schema>(name, version, {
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
      // it opens in the end, when nobody waits for it any more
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
