import type { KeyValueStore } from '../storage/key-value-store.ts';

/** One of a few values, as the person chose it last. */
export type KeptChoice<Value> = {
  /** Gives the first value when nothing usable was kept, and without storage. */
  read(): Value;
  /** A choice that cannot be kept holds until the page is loaded again. */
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
