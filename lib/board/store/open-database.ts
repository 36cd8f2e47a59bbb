import type { IDBPDatabase } from 'idb';
import { createListeners } from '../../flow/listeners.ts';
import { databaseConnection } from '../../storage/database-connection.ts';
import { isFull } from '../../storage/full-disk.ts';
import { DatabaseTooNewError } from '../../storage/open-database.ts';
import { makeWrappedKey, unwrapKey, type WrappedKey } from '../../storage/store-key.ts';
import { createRowSeal, type RowSeal } from './row-seal.ts';
import { type AllRows, rowsOf, type Turn } from './rows.ts';
import { BOARDS_DATABASE, KEY_PATHS, OUTBOX_INDEXES, STORE_NAMES, type StoreName } from './schema.ts';

/** All that this device keeps of boards. */
export type PlosketDatabase = {
  read<T>(stores: readonly StoreName[], step: (rows: AllRows) => Promise<T>): Promise<T>;
  /** Runs a step in one transaction, which is on the disk when this resolves. When the step throws, nothing of it is kept. */
  write<T>(stores: readonly StoreName[], step: (rows: AllRows) => Promise<T>): Promise<T>;
  /** Calls the listener when another window has opened a newer version, or had the browser forget everything. Gives what ends that. */
  onClosed(hear: () => void): () => void;
  close(): Promise<void>;
};

export class DatabaseUpgradeBlockedError extends Error {
  override readonly name = 'DatabaseUpgradeBlockedError';

  constructor() {
    super('Close Plosket in your other tabs to finish updating');
  }
}

const TOO_NEW = 'This device holds data from a newer version of Plosket. Open that version to continue.';

const VERSION = 7;

/** The row of `device` that holds the key to all others: they are lost together or not at all. */
const ROW_KEY = 'row-key';

export async function openPlosketDatabase(): Promise<PlosketDatabase> {
  const closed = createListeners('boards database');
  const connect = databaseConnection(BOARDS_DATABASE, VERSION, (database) => createStores(database as IDBPDatabase), {
    blocked: () => new DatabaseUpgradeBlockedError(),
    closed: () => closed.tell(),
  });
  const seals = new WeakMap<IDBPDatabase, Promise<RowSeal>>();

  async function open() {
    const database = (await connect().catch((error) => {
      throw error instanceof DatabaseTooNewError ? new DatabaseTooNewError(TOO_NEW) : error;
    })) as IDBPDatabase;
    const seal = seals.get(database) ?? openSeal(database);
    seals.set(database, seal);
    // the next caller tries again: the disk may have space by then
    seal.catch(() => seals.delete(database));
    return { database, seal: await seal };
  }

  async function run<T>(mode: IDBTransactionMode, stores: readonly StoreName[], step: (rows: AllRows) => Promise<T>) {
    const { database, seal } = await open();
    // Others build on an edit as soon as it is sent. If this device then lost it, it would write another one in its place.
    const turn = database.transaction([...stores], mode, { durability: 'strict' }) as Turn;
    const done = turn.done.then(
      () => null,
      (error) => ({ error }),
    );
    let failure: unknown;
    const written = (write: Promise<unknown>) =>
      void write.catch((error) => {
        failure ??= error;
      });
    try {
      const result = await step(rowsOf({ turn, seal, written }));
      commit(turn);
      const failed = await done;
      if (failed) throw failure ?? failed.error ?? new Error('IndexedDB transaction aborted');
      return result;
    } catch (error) {
      abort(turn);
      const failed = await done;
      // the writes themselves do not say that the disk is full
      throw isFull(failed?.error) ? failed?.error : error;
    }
  }

  await open();
  return {
    read: (stores, step) => run('readonly', stores, step),
    write: (stores, step) => run('readwrite', stores, step),
    onClosed: (hear) => closed.add(hear),
    close: async () => (await connect()).close(),
  };
}

function createStores(database: IDBPDatabase): void {
  for (const store of STORE_NAMES) {
    if (database.objectStoreNames.contains(store)) continue;
    const path = KEY_PATHS[store];
    const table = database.createObjectStore(store, {
      keyPath: path.length === 1 ? path[0] : [...path],
      autoIncrement: store === 'outbox',
    });
    if (store !== 'outbox') continue;
    for (const [name, fields] of Object.entries(OUTBOX_INDEXES)) table.createIndex(name, [...fields]);
  }
}

async function openSeal(database: IDBPDatabase): Promise<RowSeal> {
  const kept: WrappedKey | undefined = await database.get('device', ROW_KEY);
  if (kept) return createRowSeal(await unwrapKey(kept));
  const made = await makeWrappedKey();
  // two windows may start side by side: the key that was stored first holds for both
  const turn = database.transaction('device', 'readwrite', { durability: 'strict' });
  const first: WrappedKey | undefined = await turn.store.get(ROW_KEY);
  // only the transaction tells why a write has failed
  if (!first) turn.store.put({ id: ROW_KEY, ...made }).catch(() => {});
  await turn.done;
  return createRowSeal(await unwrapKey(first ?? made));
}

/** Without this, the transaction would wait for the answers to all its writes. It may already have ended by itself. */
function commit(turn: Turn): void {
  try {
    turn.commit();
  } catch {}
}

/** The transaction has already ended by itself when one of its requests failed. */
function abort(turn: Turn): void {
  try {
    turn.abort();
  } catch {}
}
