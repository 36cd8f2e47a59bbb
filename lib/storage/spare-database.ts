import { type DBSchema, deleteDB, type IDBPDatabase, wrap } from 'idb';
import { pause, systemClock } from '../flow/clock.ts';
import { createTurns } from '../flow/turns.ts';
import { isFull } from './full-disk.ts';

/**
 * The database of what a person can do without. On a full disk it goes as a whole, so that keys and messages can still be written: an engine
 * then takes no smaller change, not even a removal.
 */
const SPARE_DATABASE = 'quendle-spare-v1';
/** Chromium keeps a bucket apart. When the disk is nearly full, it removes this one by itself, and leaves alone what is to last. */
const BUCKET = 'quendle-spare';

const LONGEST_WAIT_MS = 5000;

/** Not all engines have these, and the types of the platform lack them. */
type Buckets = {
  open(name: string): Promise<{ readonly indexedDB: IDBFactory }>;
  delete(name: string): Promise<void>;
};

const bucketsHere = (): Buckets | undefined =>
  (globalThis.navigator as { readonly storageBuckets?: Buckets } | undefined)?.storageBuckets;

/** The disk is slow, or another window keeps the database from making way. */
export class SpareDatabaseBusyError extends Error {
  override readonly name = 'SpareDatabaseBusyError';
  /** Settles when the database opens after all. */
  readonly opening: Promise<unknown>;

  constructor(opening: Promise<unknown>) {
    super('The database with copies of files does not open yet.');
    this.opening = opening;
  }
}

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
    const closeForNow = () => {
      reopenLater();
      database.close();
    };
    database.addEventListener('close', reopenLater);
    database.addEventListener('versionchange', closeForNow);
    // a connection that was opened while the database made way takes no change any more, and says that the disk is full
    database.addEventListener('abort', closeForNow);
    return database;
  }

  return async () => {
    opening ??= withSpace(open).catch((error) => {
      reopenLater();
      throw error;
    });
    const database = await Promise.race([opening, whileOthersHang()]);
    if (!database) throw new SpareDatabaseBusyError(opening);
    return database;
  };
}

/** Does work that needs space. On a full disk, the spare database makes way, and the work is done once more. */
export async function withSpace<T>(work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    if (!isFull(error)) throw error;
    await makeSpace();
    return work();
  }
}

/** Never rejects: what needs the space says itself that there is none. */
export const makeSpace = (): Promise<void> =>
  removeSpareDatabase().catch((error) => console.warn('Nothing makes way on the full disk:', error));

/** Removes the database, also from a disk on which nothing else can be changed. */
export async function removeSpareDatabase(): Promise<void> {
  const buckets = bucketsHere();
  // Chromium refuses to remove what is being removed
  if (buckets) return inTurn(() => buckets.delete(BUCKET));
  await Promise.race([deleteDB(SPARE_DATABASE), whileOthersHang()]);
}

const inTurn = createTurns();

/**
 * Outside a bucket, a database is removed once all windows have closed it, and none can open it until then. A window may hang, and phones stop
 * those that are out of sight.
 */
const whileOthersHang = () => pause(systemClock, LONGEST_WAIT_MS);
