/** Texts kept on this device under names that begin with `quendle.`. Pages reach browser storage only through this. */
export type KeyValueStore = {
  /** The kept text, or null. Throws when storage cannot be read. */
  get(key: string): string | null;
  /** Throws when storage is full or refused. */
  set(key: string, text: string): void;
  remove(key: string): void;
  /** All names, in no order. */
  keys(): readonly string[];
};

/** `storage` is asked for with each use: reading the window's property already fails where storage is switched off. */
export function createKeyValueStore(storage: () => Storage): KeyValueStore {
  return {
    get: (key) => storage().getItem(key),
    set: (key, text) => storage().setItem(key, text),
    remove: (key) => storage().removeItem(key),
    keys: () => Object.keys(storage()),
  };
}
