import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';

/** Views of one store that keep each account's records apart, under `quendle.account.<pubkey>.` */

const ROOM = 'quendle.room.';
const ACCOUNTS = 'quendle.account.';

/**
 * Who a person is in their rooms: none of it may pass from one account to another. Everything else (settings, relays, the key
 * of a visitor, who signed in last) belongs to the device.
 */
const OF_ACCOUNT = [
  ROOM,
  'quendle.device.',
  'quendle.credential.',
  'quendle.own-credential.',
  'quendle.own-seal.',
  'quendle.room-epoch.',
  'quendle.rotated-room.',
  'quendle.invitation-owner.v1.',
  'quendle.admission-kept.v1.',
  'quendle.pending.',
  'quendle.delivered.',
  'quendle.delivery-acks.',
  'quendle.name',
];

export const isAccountRecord = (key: string): boolean => OF_ACCOUNT.some((prefix) => key.startsWith(prefix));

/** Everything is the account's own. */
export const accountStore = (store: KeyValueStore, pubkey: string): KeyValueStore => viewOf(store, pubkey, () => true);

/** Only the list of rooms is the account's own. */
export const accountRoomStore = (store: KeyValueStore, pubkey: string): KeyValueStore =>
  viewOf(store, pubkey, (key) => key.startsWith(ROOM));

/** What the page's parts use in place of the device's store while an account has its records to itself. */
export const accountRecords = (store: KeyValueStore, pubkey: string): KeyValueStore =>
  viewOf(store, pubkey, isAccountRecord);

function viewOf(store: KeyValueStore, pubkey: string, isOwn: (key: string) => boolean): KeyValueStore {
  const prefix = `${ACCOUNTS}${pubkey}.`;
  const place = (key: string) => (isOwn(key) ? prefix + key : key);
  return {
    get: (key) => store.get(place(key)),
    set: (key, text) => store.set(place(key), text),
    remove: (key) => store.remove(place(key)),
    keys: () =>
      store.keys().flatMap((key) => {
        if (key.startsWith(prefix)) return isOwn(key.slice(prefix.length)) ? key.slice(prefix.length) : [];
        return isOwn(key) || key.startsWith(ACCOUNTS) ? [] : key;
      }),
  };
}
