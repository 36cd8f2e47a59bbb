import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';

/** Views of one store that keep each account's records apart, under `quendle.account.<pubkey>.` */

const ROOM = 'quendle.room.';
const ACCOUNTS = 'quendle.account.';

const prefixOf = (pubkey: string) => `${ACCOUNTS}${pubkey}.`;

/** Everything is the account's own. */
export function accountStore(store: KeyValueStore, pubkey: string): KeyValueStore {
  const prefix = prefixOf(pubkey);
  return {
    get: (key) => store.get(prefix + key),
    set: (key, text) => store.set(prefix + key, text),
    remove: (key) => store.remove(prefix + key),
    keys: () => namesAfter(store, prefix),
  };
}

/** Only the list of rooms is the account's own. */
export function accountRoomStore(store: KeyValueStore, pubkey: string): KeyValueStore {
  const prefix = prefixOf(pubkey);
  const place = (key: string) => (key.startsWith(ROOM) ? prefix + key : key);
  return {
    get: (key) => store.get(place(key)),
    set: (key, text) => store.set(place(key), text),
    remove: (key) => store.remove(place(key)),
    keys: () => [
      ...namesAfter(store, prefix).filter((key) => key.startsWith(ROOM)),
      ...store.keys().filter((key) => !key.startsWith(ROOM) && !key.startsWith(ACCOUNTS)),
    ],
  };
}

const namesAfter = (store: KeyValueStore, prefix: string) =>
  store
    .keys()
    .filter((key) => key.startsWith(prefix))
    .map((key) => key.slice(prefix.length));
