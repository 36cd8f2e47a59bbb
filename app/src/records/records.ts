import { parseJson } from '../../../lib/parse-json.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { SealedRecordError } from '../../../lib/storage/seal.ts';

/** Gives the checked value of a record, or null when it fails. */
export type Reader<T> = (value: unknown) => T | null;

/** Null also for a record that does not pass its reader. */
export function readRecord<T>(store: KeyValueStore, key: string, read: Reader<T>): T | null {
  const text = store.get(key);
  return text === null ? null : read(parseJson(text));
}

/** For records with secrets, which shall not lie about when nobody can use them any more. */
export function readOrRemove<T>(store: KeyValueStore, key: string, read: Reader<T>): T | null {
  const value = readRecord(store, key, read);
  // each removal is written down, also of what was never there
  if (value === null && store.get(key) !== null) store.remove(key);
  return value;
}

export type Found<T> = { readonly id: string; readonly value: T | null };

/** All records whose names begin with `prefix`. One that cannot be opened hides no other. */
export const readAllRecords = <T>(store: KeyValueStore, prefix: string, read: Reader<T>): readonly Found<T>[] =>
  store
    .keys()
    .filter((key) => key.startsWith(prefix))
    .flatMap((key) => unlessSealed(() => [{ id: key.slice(prefix.length), value: readRecord(store, key, read) }], []));

/** A record that cannot be opened stays where it is, for whoever may open it one day. Then this gives `otherwise`. */
export function unlessSealed<T>(work: () => T, otherwise: T): T {
  try {
    return work();
  } catch (error) {
    if (error instanceof SealedRecordError) return otherwise;
    throw error;
  }
}

export const writeRecord = (store: KeyValueStore, key: string, value: unknown): void =>
  store.set(key, JSON.stringify(value));
