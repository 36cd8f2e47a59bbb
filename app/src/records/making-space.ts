import { isFull } from '../../../lib/storage/full-disk.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { partsOf } from './stores.ts';
import { rowOf } from './table.ts';

/** Whether a record, as it lies in the storage, is one that relays tell again. */
export const mayGo = (key: string): boolean => rowOf(partsOf(key).name)?.mayGo === true;

/**
 * Makes the writes of keys and messages succeed when the storage is full. The engine gives one amount of space to all records
 * together, so all records of all people here that may go make way.
 */
export const makingSpace = (storage: KeyValueStore): KeyValueStore => ({
  get: (key) => storage.get(key),
  remove: (key) => storage.remove(key),
  keys: () => storage.keys(),
  set(key, text) {
    try {
      storage.set(key, text);
    } catch (error) {
      const spare = isFull(error) && !mayGo(key) ? storage.keys().filter(mayGo) : [];
      if (spare.length === 0) throw error;
      for (const each of spare) storage.remove(each);
      storage.set(key, text);
    }
  },
});
