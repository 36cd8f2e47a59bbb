import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { unlessSealed } from './records.ts';
import { type KeptRecord, rowOf } from './table.ts';

/** The records that all people at this device share: settings, and who was here last. */
export type DeviceStore = KeyValueStore & { readonly of: 'device' };

/** The records of one person: rooms, keys, unsent messages. */
export type PersonStore = KeyValueStore & { readonly of: 'person' };

const ACCOUNTS = 'quendle.account.';
const OF_ACCOUNT = /^quendle\.account\.([0-9a-f]{64})\./;

export const createDeviceStore = (storage: KeyValueStore): DeviceStore => ({
  of: 'device',
  ...recordsOf('device', storage, ''),
});

/** The records of all people here while they share one list of rooms. Once each persona has their own, those of visitors. */
export const createSharedStore = (storage: KeyValueStore): PersonStore => ({
  of: 'person',
  ...recordsOf('person', storage, ''),
});

/** The records of an account, in which no other person looks. */
export const createPersonStore = (storage: KeyValueStore, pubkey: string): PersonStore => ({
  of: 'person',
  ...recordsOf('person', storage, `${ACCOUNTS}${pubkey}.`),
});

/** The records of all people who use this device: of accounts with records of their own, and under null of all others. */
export function allPersonStores(storage: KeyValueStore): ReadonlyMap<string | null, PersonStore> {
  const accounts = new Set([null, ...storage.keys().map((key) => partsOf(key).account)]);
  return new Map([...accounts].map((account) => [account, personStore(storage, account)]));
}

export const personStore = (storage: KeyValueStore, account: string | null): PersonStore =>
  account === null ? createSharedStore(storage) : createPersonStore(storage, account);

/** The parts of a record's name in the storage: the account whose own it is, or null, and its name in the table. */
export function partsOf(key: string): { readonly account: string | null; readonly name: string } {
  const [prefix = '', account = null] = OF_ACCOUNT.exec(key) ?? [];
  return { account, name: key.slice(prefix.length) };
}

/** The table's records of one owner, where `prefix` stands before their names. */
function recordsOf(owner: KeptRecord['of'], storage: KeyValueStore, prefix: string): KeyValueStore {
  function keyOf(name: string): string {
    if (rowOf(name)?.of !== owner) throw new Error(`No record of the ${owner} is called "${name}".`);
    return prefix + name;
  }

  return {
    get(name) {
      const read = () => storage.get(keyOf(name));
      return rowOf(name)?.mayBeReplaced ? unlessSealed(read, null) : read();
    },
    set: (name, text) => storage.set(keyOf(name), text),
    remove: (name) => storage.remove(keyOf(name)),
    keys: () =>
      storage
        .keys()
        .filter((key) => key.startsWith(prefix))
        .map((key) => key.slice(prefix.length))
        .filter((name) => rowOf(name)?.of === owner),
  };
}
