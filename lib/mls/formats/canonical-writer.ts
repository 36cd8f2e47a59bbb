/*
 * Encodes numbers, strings, byte arrays, lists and maps as CBOR. `encodeCanonical` recurses
 * through nested values and puts the length or count from `head` before the content. Map entries
 * go out in insertion order, unsorted, so `fields` adds its keys ascending from 1.
 */
import { concatBytes, utf8 } from '../../crypto/bytes.ts';

type CanonicalValue = number | string | Uint8Array | readonly CanonicalValue[] | ReadonlyMap<number, CanonicalValue>;

/** Writes what `CanonicalReader` reads. */
export function encodeCanonical(value: CanonicalValue): Uint8Array {
  if (typeof value === 'number') return head(0, value);
  if (typeof value === 'string') return concatBytes(head(3, utf8(value).length), utf8(value));
  if (value instanceof Uint8Array) return concatBytes(head(2, value.length), value);
  if (value instanceof Map) {
    return concatBytes(
      head(5, value.size),
      ...[...value].flatMap(([key, item]) => [encodeCanonical(key), encodeCanonical(item)]),
    );
  }
  const items = value as readonly CanonicalValue[];
  return concatBytes(head(4, items.length), ...items.map(encodeCanonical));
}

/** A map with the fields 1, 2, 3 and so on. */
export const fields = (...values: readonly CanonicalValue[]): ReadonlyMap<number, CanonicalValue> =>
  new Map(values.map((value, index) => [index + 1, value]));

function head(major: number, value: number): Uint8Array {
  const bytes = [1, 2, 4, 8].find((length) => value < 256 ** length) ?? 8;
  if (value < 24) return Uint8Array.of((major << 5) | value);
  // Big-endian digits, by division because bitwise operators would cut a value to 32 bits. 300
  // needs 2 bytes: 1 and 44, after a head whose low bits are 24 + log2(2) = 25.
  const digits = Array.from({ length: bytes }, (_, at) => Math.floor(value / 256 ** (bytes - 1 - at)) % 256);
  return Uint8Array.of((major << 5) | (24 + Math.log2(bytes)), ...digits);
}
