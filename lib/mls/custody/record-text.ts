import { fromHex, toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import type { SealedPersona } from './persona-record.ts';
import type { SealedByName } from './persona-rows.ts';
import { PersonaStorageError } from './types.ts';

/**
 * A persona's record as text. Its objects lie beside it, so that a change to one does not write them all. The record names each by
 * the hash of its sealed bytes, so it tells whether what lies there is the right one.
 */

export const textOf = (record: SealedPersona): string =>
  JSON.stringify(record, (field, value) => (field === 'sealed' ? { row: nameOf(value) } : value));

/** Fails with "seal-lost" when an object is not the one that is named. */
export const readText = (text: string, objects: SealedByName): unknown =>
  JSON.parse(text, (field, value) => {
    if (field !== 'sealed') return value;
    // a record that was written before objects had rows holds them as hex
    return typeof value === 'string' ? fromHex(value) : objectNamed(value.row, objects);
  });

function objectNamed(name: string, objects: SealedByName): Uint8Array {
  const sealed = objects.get(name);
  if (sealed && nameOf(sealed) === name) return sealed;
  throw new PersonaStorageError('seal-lost');
}

/** What is staged is mostly active as well, and counts once. */
export const objectsOf = ({ active, staged }: SealedPersona): SealedByName =>
  new Map(
    [active, staged].flatMap((set) =>
      set ? [...set.vault, ...set.sessions].map(({ sealed }) => [nameOf(sealed), sealed] as const) : [],
    ),
  );

/** Sealed bytes are never changed, and have megabytes. */
const names = new WeakMap<Uint8Array, string>();

function nameOf(sealed: Uint8Array): string {
  const name = names.get(sealed) ?? toHex(sha256(sealed));
  names.set(sealed, name);
  return name;
}
