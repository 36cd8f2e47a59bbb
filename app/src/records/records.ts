import { parseJson } from '../../../lib/parse-json.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { SealedRecordError } from '../../../lib/storage/seal.ts';

/** Gives the checked value of a record, or null when it fails. */
export type Reader<T> = (value: unknown) => T | null;

/** Reads a record. Null when there is none, or when it does not pass its reader. */
export function readRecord<T>(store: KeyValueStore, key: string, read: Reader<T>): T | null {
  const text = store.get(key);
  return text === null ? null : read(parseJson(text));
}

/** Reads a record with secrets. One that does not pass its reader is removed, so that no secret lies about unused. */
export function readOrRemove<T>(store: KeyValueStore, key: string, read: Reader<T>): T | null {
  const value = readRecord(store, key, read);
  // the record is removed only where there is one, since each removal is written to the disk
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

/**
 * Gives `otherwise` when the record that `work` needs cannot be opened. It stays where it is, since it may be readable again one
 * day.
 */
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
