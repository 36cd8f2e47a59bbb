import type { IDBPObjectStore, IDBPTransaction } from 'idb';
import type { RowSeal, StoredRow } from './row-seal.ts';
import type { Row } from './row-types.ts';
import { KEY_PATHS, type StoreName } from './schema.ts';

/** The rows of one transaction. Await nothing else in it: it ends as soon as it has nothing to do. */
export type AllRows = {
  readonly device: DeviceRows;
  boards(): Promise<readonly Row<'boards'>[]>;
  ofBoard(boardId: string): BoardRows;
  /** Whether anything was written in this transaction. */
  hasWritten(): boolean;
};

/**
 * One board's rows, each found by the values of its key behind the board's id: `rows.get('epochs', 3)`, `rows.get('counters')`. A
 * list is sorted by them.
 */
export type BoardRows = {
  readonly device: DeviceRows;
  readonly outbox: OutboxRows;
  get<Store extends BoardStore>(store: Store, ...key: Key<Store>): Promise<Row<Store> | undefined>;
  /** All rows of the table, or those whose keys begin with the given values. */
  all<Store extends BoardStore>(store: Store, ...beginning: Beginning<Key<Store>>): Promise<readonly Row<Store>[]>;
  /** The rows with the same key, but for a higher last value. */
  after<Store extends BoardStore>(store: Store, ...key: Key<Store>): Promise<readonly Row<Store>[]>;
  count<Store extends BoardStore>(store: Store, ...beginning: Beginning<Key<Store>>): Promise<number>;
  put<Store extends BoardStore>(store: Store, row: Row<Store>): Promise<void>;
  delete<Store extends BoardStore>(store: Store, ...key: Key<Store>): Promise<void>;
  deleteAll<Store extends BoardStore>(store: Store, ...beginning: Beginning<Key<Store>>): Promise<void>;
};

export type DeviceRows = {
  get(id: string): Promise<Row<'device'> | undefined>;
  /** The rows whose ids begin with the text. Public keys in it must be whole: on the disk, another text stands in their place. */
  startingWith(text: string): Promise<readonly Row<'device'>[]>;
  put(row: Row<'device'>): Promise<void>;
  delete(id: string): Promise<void>;
  deleteStartingWith(text: string): Promise<void>;
};

/** A board's edits that are still to be sent, in the order in which they were made. */
export type OutboxRows = {
  all(): Promise<readonly Row<'outbox'>[]>;
  inBatch(batchId: string): Promise<readonly Row<'outbox'>[]>;
  /** Stores an entry, and gives its new id. */
  add(entry: Omit<Row<'outbox'>, 'id'>): Promise<number>;
  put(entry: Row<'outbox'>): Promise<void>;
  delete(id: number): Promise<void>;
};

type BoardStore = Exclude<StoreName, 'device' | 'outbox'>;

type ValuesOf<Type, Path> = Path extends readonly [infer Field extends keyof Type, ...infer Others]
  ? [Type[Field], ...ValuesOf<Type, Others>]
  : [];
type Key<Store extends BoardStore> = (typeof KEY_PATHS)[Store] extends readonly ['boardId', ...infer Path]
  ? ValuesOf<Row<Store>, Path>
  : never;
type Beginning<Values extends readonly unknown[]> = Values extends [...infer Fewer, unknown]
  ? Values | Beginning<Fewer>
  : [];

/** A transaction as the database library types it: which tables it covers, and whether it writes, is not in the type. */
export type Turn = IDBPTransaction<unknown, string[], 'readwrite'>;
type Table = IDBPObjectStore<unknown, string[], string, 'readwrite'>;

export type OpenTurn = {
  readonly turn: Turn;
  readonly seal: RowSeal;
  /** Is told of each write. No step waits for the answer: if a write fails, the whole transaction fails. */
  written(write: Promise<unknown>): void;
};

export function rowsOf(open: OpenTurn): AllRows {
  const { turn, seal } = open;
  let hasWritten = false;
  const written: OpenTurn['written'] = (write) => {
    hasWritten = true;
    open.written(write);
  };
  const noted = { turn, seal, written };
  const device = deviceRows(noted);
  return {
    device,
    hasWritten: () => hasWritten,
    boards: async () => openAll(seal, 'boards', await turn.objectStore('boards').getAll()),
    ofBoard: (boardId) => boardRows(noted, boardId, device),
  };
}

function boardRows(open: OpenTurn, boardId: string, device: DeviceRows): BoardRows {
  const { turn, seal, written } = open;
  const table = (store: StoreName) => tableOf(turn, store);
  const partsOf = (store: StoreName, key: readonly unknown[]) =>
    [boardId, ...key].map((value, index) => seal.hide(store, KEY_PATHS[store][index] ?? '', value)) as IDBValidKey[];
  const keyOf = (store: StoreName, key: readonly unknown[]) =>
    KEY_PATHS[store].length === 1 ? boardId : partsOf(store, key);
  const below = (store: StoreName, beginning: readonly unknown[]) =>
    KEY_PATHS[store].length === 1 ? IDBKeyRange.only(boardId) : keysBelow(partsOf(store, beginning));

  return {
    device,
    outbox: outboxRows(open, boardId),
    async get(store, ...key) {
      const stored = await table(store).get(keyOf(store, key));
      return stored && seal.open(store, stored);
    },
    all: async (store, ...beginning) => openAll(seal, store, await table(store).getAll(below(store, beginning))),
    async after(store, ...key) {
      const parts = partsOf(store, key);
      const behind = IDBKeyRange.bound(parts, [...parts.slice(0, -1), []], true);
      return openAll(seal, store, await table(store).getAll(behind));
    },
    count: (store, ...beginning) => table(store).count(below(store, beginning)),
    async put(store, row) {
      if (row.boardId !== boardId) throw new Error('This row belongs to another board.');
      written(table(store).put(seal.close(store, row)));
    },
    delete: async (store, ...key) => written(table(store).delete(keyOf(store, key))),
    deleteAll: async (store, ...beginning) => written(table(store).delete(below(store, beginning))),
  };
}

function deviceRows({ turn, seal, written }: OpenTurn): DeviceRows {
  const table = () => tableOf(turn, 'device');
  const hide = (text: string) => seal.hide('device', 'id', text) as string;
  const startingWith = (text: string) => IDBKeyRange.bound(hide(text), `${hide(text)}\uffff`);
  return {
    async get(id) {
      const stored = await table().get(hide(id));
      return stored && seal.open('device', stored);
    },
    startingWith: async (text) => openAll(seal, 'device', await table().getAll(startingWith(text))),
    put: async (row) => written(table().put(seal.close('device', row))),
    delete: async (id) => written(table().delete(hide(id))),
    deleteStartingWith: async (text) => written(table().delete(startingWith(text))),
  };
}

function outboxRows({ turn, seal, written }: OpenTurn, boardId: string): OutboxRows {
  const table = () => tableOf(turn, 'outbox');
  return {
    async all() {
      const stored = await table()
        .index('board')
        .getAll(keysBelow([boardId]));
      // the clock may have been set back between two edits
      return openAll(seal, 'outbox', stored).toSorted((a, b) => a.id - b.id);
    },
    inBatch: async (batchId) => openAll(seal, 'outbox', await table().index('batch').getAll([boardId, batchId])),
    async add(entry) {
      const added = table().add(seal.close('outbox', entry));
      written(added);
      return (await added) as number;
    },
    put: async (entry) => written(table().put(seal.close('outbox', entry))),
    delete: async (id) => written(table().delete(id)),
  };
}

const tableOf = (turn: Turn, store: string): Table => turn.objectStore(store);

const openAll = <Store extends StoreName>(seal: RowSeal, store: Store, stored: readonly StoredRow[]) =>
  stored.map((each) => seal.open(store, each));

/** The range of all keys that begin so: an empty list sorts behind every text and number. */
const keysBelow = (beginning: readonly IDBValidKey[]) => IDBKeyRange.bound(beginning, [...beginning, []]);
