import type { KeyValueStore } from '../storage/key-value-store.ts';

/** The person's last choice among a few values. */
export type KeptChoice<Value> = {
  /** Returns the first value when no valid one was kept, or without storage. */
  read(): Value;
  /** A choice that cannot be stored is valid until the page is loaded again. */
  keep(value: Value): void;
};

export const keptChoice = <Value extends string>(
  store: KeyValueStore,
  key: string,
  values: readonly [Value, ...Value[]],
): KeptChoice<Value> => ({
  read() {
    try {
      const kept = store.get(key);
      return values.find((value) => value === kept) ?? values[0];
    } catch {
      return values[0];
    }
  },
  keep(value) {
    try {
      store.set(key, value);
    } catch (error) {
      console.warn(`The choice ${key} could not be kept:`, error);
    }
  },
});
