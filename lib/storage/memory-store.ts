/*
 * Backs the store interface with a Map copied from the given pairs; an absent key reads as null,
 * and keys() gives a snapshot.
 */
import type { KeyValueStore } from './key-value-store.ts';

/** Keeps its records in memory only. */
export function createMemoryStore(kept: Iterable<readonly [string, string]> = []): KeyValueStore {
  const texts = new Map(kept);
  return {
    get: (key) => texts.get(key) ?? null,
    set: (key, text) => void texts.set(key, text),
    remove: (key) => void texts.delete(key),
    keys: () => [...texts.keys()],
  };
}
