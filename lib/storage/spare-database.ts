import { type DBSchema, deleteDB, type IDBPDatabase, wrap } from 'idb';
import { isFull } from './full-disk.ts';

/**
 * The database of what a person can do without. On a full disk it goes as a whole, so that keys and messages can still be written: an engine
 * then takes no smaller change, not even a removal.
 */
const SPARE_DATABASE = 'quendle-spare-v1';
/** Chromium keeps a bucket apart. When the disk is nearly full, it removes this one by itself, and leaves alone what is to last. */
const BUCKET = 'quendle-spare';

/** Not all engines have these, and the types of the platform lack them. */
type Buckets = {
  open(name: string): Promise<{ readonly indexedDB: IDBFactory }>;
  delete(name: string): Promise<void>;
};

const bucketsHere = (): Buckets | undefined =>
  (globalThis.navigator as { readonly storageBuckets?: Buckets } | undefined)?.storageBuckets;

/** Returns the window's one connection, and opens another when the database has made way. */
export function spareConnection<Schema extends DBSchema>(
  create: (fresh: IDBPDatabase<Schema>) => void,
  name = SPARE_DATABASE,
): () => Promise<IDBPDatabase<Schema>> {
  let opening: Promise<IDBPDatabase<Schema>> | null = null;
  const reopenLater = () => {
    opening = null;
  };

  async function open(): Promise<IDBPDatabase<Schema>> {
    const { indexedDB } = (await bucketsHere()?.open(BUCKET)) ?? globalThis;
    const request = indexedDB.open(name, 1);
    request.addEventListener('upgradeneeded', () => create(wrap(request.result) as IDBPDatabase<Schema>));
    const database = (await wrap(request)) as IDBPDatabase<Schema>;
    database.addEventListener('close', reopenLater);
    database.addEventListener('versionchange', () => {
      reopenLater();
      database.close();
    });
    return database;
  }

  return () => {
    opening ??= withSpace(open).catch((error) => {
      reopenLater();
      throw error;
    });
    return opening;
  };
}

/** Opens any database. The spare one makes way when the disk is too full for that. */
export async function withSpace<T>(open: () => Promise<T>): Promise<T> {
  try {
    return await open();
  } catch (error) {
    if (!isFull(error)) throw error;
    await removeSpareDatabase();
    return open();
  }
}

/** Removes the database, also from a disk on which nothing else can be changed. */
export async function removeSpareDatabase(): Promise<void> {
  const buckets = bucketsHere();
  if (buckets) return buckets.delete(BUCKET);
  // a window that hangs does not close it, and must not hold up the others
  await new Promise<void>((resolve, reject) =>
    deleteDB(SPARE_DATABASE, { blocked: () => resolve() }).then(resolve, reject),
  );
}
