import { type DBSchema, deleteDB } from 'idb';
import { fromUtf8, toHex, utf8 } from '../crypto/bytes.ts';
import { databaseConnection } from './database-connection.ts';
import { firstKeys, KEYS, keptKeys, makeSealingKey, openWith, type SealedBytes, sealWith } from './device-key.ts';
import { SealedRecordError } from './seal.ts';

/**
 * Sealed texts by name, for data that grows with use: messages, people, invitations. They would fill the browser's storage for
 * small records, which holds all room keys.
 */
export interface LargeRecords {
  /** Null for a name without a text. */
  get(name: string): Promise<string | null>;
  /** All texts of this kind by their names, in no particular order. Texts that cannot be opened are left out. */
  all(): Promise<ReadonlyMap<string, string>>;
  /** Null removes a text. When this resolves, all changes are on the disk. When it rejects, none is. */
  write(changes: ReadonlyMap<string, string | null>): Promise<void>;
}

export interface LargeRecordStore {
  /** The records of one kind, such as "messages", for an account. Records of a room use the room's id instead. */
  of(account: string, kind: string): LargeRecords;
  /** The name for a database of the account's own. It does not reveal the account. */
  databaseName(account: string, kind: string): Promise<string>;
  /** Removes all records of one kind. */
  forgetKind(account: string, kind: string): Promise<void>;
  /** Removes all records of the account, and its own databases. */
  forgetAccount(account: string): Promise<void>;
}

/** Created once for each browser profile. The engine never gives their bytes to a script. */
type RecordKeys = {
  readonly seal: CryptoKey;
  /** Makes the names of the stored records, which reveal nothing about people. */
  readonly name: CryptoKey;
};

interface Schema extends DBSchema {
  keys: { key: string; value: RecordKeys };
  /** By account, kind and name. */
  records: { key: string[]; value: SealedBytes };
}

export const LARGE_RECORDS_DATABASE = 'quendle-large-records-v1';
const RECORDS = 'records';

export function createLargeRecordStore(databaseName = LARGE_RECORDS_DATABASE): LargeRecordStore {
  const connect = databaseConnection<Schema>(databaseName, 1, (fresh) => {
    fresh.createObjectStore(KEYS);
    fresh.createObjectStore(RECORDS);
  });
  let keys: Promise<RecordKeys> | null = null;

  async function open() {
    const database = await connect();
    keys ??= recordKeys(database).catch((error) => {
      keys = null;
      throw error;
    });
    return { database, keys: await keys };
  }

  /** All records whose key begins with these parts. */
  const below = (...parts: readonly string[]) => IDBKeyRange.bound([...parts], [...parts, []]);

  return {
    of: (account, kind) => ({
      async get(name) {
        const { database, keys } = await open();
        const key = await keyOf(keys, [account, kind, name]);
        const sealed = await database.get(RECORDS, key);
        return sealed ? (await unseal(keys, key, sealed)).text : null;
      },
      async all() {
        const { database, keys } = await open();
        const range = below(...(await keyOf(keys, [account, kind])));
        const turn = database.transaction(RECORDS);
        const [names, sealed] = await Promise.all([turn.store.getAllKeys(range), turn.store.getAll(range), turn.done]);
        const opened = await Promise.all(
          sealed.map((each, index) =>
            unseal(keys, names[index] as string[], each).catch((error) => {
              console.warn('Something that this device keeps about people was left out:', error);
              return null;
            }),
          ),
        );
        return new Map(opened.flatMap((each) => (each ? [[each.name, each.text]] : [])));
      },
      async write(changes) {
        const { database, keys } = await open();
        // before the transaction, because a transaction ends when it waits for anything else
        const prepared = await Promise.all(
          Array.from(changes, async ([name, text]) => {
            const key = await keyOf(keys, [account, kind, name]);
            return { key, sealed: text === null ? null : await seal(keys, key, { name, text }) };
          }),
        );
        const turn = database.transaction(RECORDS, 'readwrite', { durability: 'strict' });
        const written = prepared.map(({ key, sealed }) =>
          sealed ? turn.store.put(sealed, key) : turn.store.delete(key),
        );
        await Promise.all([...written, turn.done]);
      },
    }),
    async databaseName(account, kind) {
      const { keys } = await open();
      return `${kind}-${(await keyOf(keys, [account])).join()}`;
    },
    async forgetKind(account, kind) {
      const { database, keys } = await open();
      await database.delete(RECORDS, below(...(await keyOf(keys, [account, kind]))));
    },
    async forgetAccount(account) {
      const { database, keys } = await open();
      const key = await keyOf(keys, [account]);
      await database.delete(RECORDS, below(...key));
      for (const { name } of await indexedDB.databases()) if (name?.endsWith(`-${key.join()}`)) await deleteDB(name);
    },
  };
}

type Database = Awaited<ReturnType<ReturnType<typeof databaseConnection<Schema>>>>;

/** The stored keys, or new ones if there are no records that only lost keys could open. */
async function recordKeys(database: Database): Promise<RecordKeys> {
  // the records are read first, because another window stores its keys before any records
  const [record] = await database.getAllKeys(RECORDS, null, 1);
  const kept = await keptKeys<RecordKeys>(database as never);
  if (kept) return kept;
  if (record) throw new SealedRecordError();
  const name = await crypto.subtle.generateKey({ name: 'HMAC', hash: 'SHA-256' }, false, ['sign']);
  return firstKeys<RecordKeys>(database as never, { seal: await makeSealingKey(), name });
}

/** The name of each part also depends on the parts before it, so that nobody can see that one person occurs in two lists. */
const keyOf = (keys: RecordKeys, parts: readonly string[]): Promise<string[]> =>
  Promise.all(
    parts.map(async (_part, index) => {
      const named = utf8(JSON.stringify(parts.slice(0, index + 1)));
      return toHex(new Uint8Array(await crypto.subtle.sign('HMAC', keys.name, named as BufferSource)));
    }),
  );

type LargeRecord = { readonly name: string; readonly text: string };

/** The name is sealed with the text, so a record that was moved to another name does not open. */
const purposeOf = (key: readonly string[]) => utf8(key.join('/'));

const seal = (keys: RecordKeys, key: readonly string[], record: LargeRecord): Promise<SealedBytes> =>
  sealWith(keys.seal, utf8(JSON.stringify([record.name, record.text])), purposeOf(key));

async function unseal(keys: RecordKeys, key: readonly string[], sealed: SealedBytes): Promise<LargeRecord> {
  try {
    const [name, text] = JSON.parse(fromUtf8(await openWith(keys.seal, sealed, purposeOf(key))));
    return { name, text };
  } catch {
    throw new SealedRecordError();
  }
}
