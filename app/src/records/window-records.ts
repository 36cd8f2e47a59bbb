import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { partsOf } from './stores.ts';
import { rowOf } from './table.ts';

/** The device's records, and among them those that end with this window: they lie in its own storage. */
export function withWindowRecords(device: KeyValueStore, tab: KeyValueStore): KeyValueStore {
  const isInWindow = (key: string) => rowOf(partsOf(key).name)?.inWindow === true;
  const placeOf = (key: string) => (isInWindow(key) ? tab : device);
  return {
    get: (key) => placeOf(key).get(key),
    set: (key, text) => placeOf(key).set(key, text),
    remove: (key) => placeOf(key).remove(key),
    keys: () => [...device.keys(), ...tab.keys().filter(isInWindow)],
  };
}
