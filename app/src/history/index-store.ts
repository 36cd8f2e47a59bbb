import type { DBSchema } from 'idb';
import { databaseConnection } from '../../../lib/storage/database-connection.ts';
import { deviceKey, KEYS, type SealedBytes } from '../../../lib/storage/device-key.ts';

/** One document or deletion receipt as it lies on the disk. */
export type SealedRecord = SealedBytes & {
  /** Says nothing about what it holds. */
  readonly key: string;
  /** 1 for deletion receipts, and documents of the first format. */
  readonly version: number;
};

interface Schema extends DBSchema {
  /** Its key, and the number of changes so far. */
  keys: { key: string; value: unknown };
  records: { key: string; value: SealedRecord };
  receipts: { key: string; value: SealedRecord };
}

export type RecordKind = 'records' | 'receipts';

/** Where the index of one person lies. */
export interface HistoryIndexStore {
  /** Made with the first use. The engine never gives its bytes to a script. */
  key(): Promise<CryptoKey>;
  /** How often any window has changed something. */
  changes(): Promise<number>;
  keysOf(kind: RecordKind): Promise<readonly string[]>;
  /** The next ones after that key, in their order. */
  next(kind: RecordKind, after: string, most: number): Promise<readonly SealedRecord[]>;
  read(kind: RecordKind, keys: readonly string[]): Promise<readonly SealedRecord[]>;
  /** They are on the disk when this resolves, all or none. Gives the number of changes. */
  put(records: readonly SealedRecord[]): Promise<number>;
  /** Both at once: what was removed is never without its receipt. */
  removeAndReceipt(keys: readonly string[], receipt: SealedRecord): Promise<void>;
}

const CHANGES = 'changes';

/** The name is asked for with the first use. */
export function createHistoryIndexStore(nameOf: () => Promise<string>): HistoryIndexStore {
  let connection: ReturnType<typeof connectTo> | null = null;
  async function connect() {
    connection ??= connectTo(await nameOf());
    return connection();
  }

  async function write(work: (stores: Record<RecordKind, Writable>) => readonly Promise<unknown>[]): Promise<number> {
    const database = await connect();
    const turn = database.transaction([KEYS, 'records', 'receipts'], 'readwrite', { durability: 'strict' });
    const written = work({ records: turn.objectStore('records'), receipts: turn.objectStore('receipts') });
    const keys = turn.objectStore(KEYS);
    const changes = countOf(await keys.get(CHANGES)) + 1;
    await Promise.all([...written, keys.put(changes, CHANGES), turn.done]);
    return changes;
  }

  return {
    key: async () => deviceKey((await connect()) as never),
    changes: async () => countOf(await (await connect()).get(KEYS, CHANGES)),
    keysOf: async (kind) => (await connect()).getAllKeys(kind),
    next: async (kind, after, most) => (await connect()).getAll(kind, IDBKeyRange.lowerBound(after, true), most),
    async read(kind, keys) {
      const turn = (await connect()).transaction(kind);
      const found = await Promise.all(keys.map((key) => turn.store.get(key)));
      return found.filter((record) => record !== undefined);
    },
    put: (records) => write((stores) => records.map((record) => stores.records.put(record))),
    async removeAndReceipt(keys, receipt) {
      await write((stores) => [...keys.map((key) => stores.records.delete(key)), stores.receipts.put(receipt)]);
    },
  };
}

type Writable = { put(record: SealedRecord): Promise<unknown>; delete(key: string): Promise<void> };

const countOf = (kept: unknown): number => (typeof kept === 'number' ? kept : 0);

const connectTo = (name: string) =>
  databaseConnection<Schema>(name, 2, (database) => {
    const made = database.objectStoreNames;
    if (!made.contains(KEYS)) database.createObjectStore(KEYS);
    for (const kind of ['records', 'receipts'] as const) {
      if (!made.contains(kind)) database.createObjectStore(kind, { keyPath: 'key' });
    }
  });
