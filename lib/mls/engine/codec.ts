/*
 * Builds encoder and decoder pairs out of the ts-mls primitives. An encoder turns a value into a
 * byte length and a function that writes it, so sizes are known before writing starts. A decoder
 * takes a buffer and an offset and gives the value with the number of bytes used, or undefined,
 * which `record`, `list` and `oneOf` pass upward. The bytes carry no field names, so reading needs
 * the same description as writing.
 */
import { decodeUint32, decodeUint64, uint32Encoder, uint64Encoder } from 'ts-mls/codec/number.js';
import { type Decoder, mapDecoder } from 'ts-mls/codec/tlsDecoder.js';
import { type BufferEncoder, contramapBufferEncoder } from 'ts-mls/codec/tlsEncoder.js';
import { decodeVarLenData, varLenDataEncoder } from 'ts-mls/codec/variableLength.js';
import { fromHex, fromUtf8, toHex, utf8 } from '../../crypto/bytes.ts';

/** How a value is written, and read again. Built on the library's own, so that its states fit in without a copy. */
export type Codec<T> = readonly [BufferEncoder<T>, Decoder<T>];

export const by = <T, U>([encoder, decoder]: Codec<T>, write: (value: U) => T, read: (value: T) => U): Codec<U> => [
  contramapBufferEncoder(encoder, write as (value: U) => Readonly<T>),
  mapDecoder(decoder, read),
];

export const bytes: Codec<Uint8Array> = [varLenDataEncoder, decodeVarLenData];
export const hex: Codec<string> = by(bytes, fromHex, toHex);
/**
 * The cast is unchecked: a string outside `T` reads without complaint.
 */
export const text = <T extends string>(): Codec<T> => by(bytes, utf8, (read) => fromUtf8(read) as T);
export const count: Codec<number> = [uint32Encoder, decodeUint32];
export const big: Codec<bigint> = [uint64Encoder, decodeUint64];
/**
 * Takes eight bytes, but a number is exact only up to 2 ** 53 - 1. `BigInt` throws for a fraction.
 */
export const whole: Codec<number> = by(big, BigInt, Number);
/**
 * Takes four bytes, and whatever is not 1 reads as false.
 */
export const flag: Codec<boolean> = by(count, Number, (read) => read === 1);

/** Reads and writes the fields one after the other, in the order in which they are named here. */
export function record<T extends object>(fields: { readonly [K in keyof T]: Codec<T[K]> }): Codec<T> {
  // Key order is the byte order, so moving a field in the description changes the format.
  const names = Object.keys(fields) as (keyof T)[];
  return [
    (value) => inTurn(names.map((name) => fields[name][0](value[name]))),
    (buffer, offset) => {
      const value: Partial<T> = {};
      let at = offset;
      for (const name of names) {
        const read = fields[name][1](buffer, at);
        if (!read) return undefined;
        value[name] = read[0];
        at += read[1];
      }
      // The second item is a size, not a position: two `count` fields read from offset 10 end at
      // 18 and give 8.
      return [value as T, at - offset];
    },
  ];
}

export function list<T>([encoder, decoder]: Codec<T>): Codec<readonly T[]> {
  // The prefix counts items, not bytes: two `count` items take 4 + 8 = 12 bytes.
  return [
    (items) => inTurn([uint32Encoder(items.length), ...items.map((item) => encoder(item))]),
    (buffer, offset) => {
      const length = decodeUint32(buffer, offset);
      if (!length) return undefined;
      const items: T[] = [];
      let at = offset + length[1];
      while (items.length < length[0]) {
        const read = decoder(buffer, at);
        if (!read) return undefined;
        items.push(read[0]);
        at += read[1];
      }
      return [items, at - offset];
    },
  ];
}

/**
 * Written as a list of none or one, so null costs just the four bytes of a zero count.
 */
export const optional = <T>(item: Codec<T>): Codec<T | null> =>
  by(
    list(item),
    (value) => (value === null ? [] : [value]),
    ([value]) => value ?? null,
  );

type Tagged = { readonly type: string };
type Untagged<T extends Tagged, Type> = Omit<Extract<T, { readonly type: Type }>, 'type'>;

/** A value whose `type` says which fields follow. */
export function oneOf<T extends Tagged>(
  cases: {
    readonly [Type in T['type']]: Codec<Untagged<T, Type>>;
  },
): Codec<T> {
  const [writeType, readType] = text<T['type']>();
  const codecs = cases as unknown as Readonly<Record<string, Codec<unknown>>>;
  return [
    (value) => inTurn([writeType(value.type), (codecs[value.type] as Codec<unknown>)[0](value)]),
    (buffer, offset) => {
      const type = readType(buffer, offset);
      // A type without a case yields undefined, like input that cannot be read.
      const read = type && codecs[type[0]]?.[1](buffer, offset + type[1]);
      return read && [{ type: type[0], ...(read[0] as object) } as T, type[1] + read[1]];
    },
  ];
}

/**
 * Each part starts where the one before ends: sizes 4 and 8 at offset 10 are written at 10 and 14,
 * 12 bytes in all.
 */
function inTurn(parts: readonly ReturnType<BufferEncoder<unknown>>[]): ReturnType<BufferEncoder<unknown>> {
  const length = parts.reduce((sum, [size]) => sum + size, 0);
  return [
    length,
    (offset, buffer) => {
      let at = offset;
      for (const [size, write] of parts) {
        write(at, buffer);
        at += size;
      }
    },
  ];
}
