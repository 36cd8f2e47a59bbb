/*
 * Feeds hex to a `CanonicalReader` and compares what comes out with a value or a fault's code.
 * Both tests are tables whose rows go through `read`, which gives errors back as texts, so good
 * and bad input stand side by side.
 */
import { expect, test } from 'vitest';
import { fromHex } from '../../crypto/bytes.ts';
import { CanonicalReader } from './canonical-reader.ts';

/** Reads one value and the end, or gives the fault. */
function read(hex: string, value: (reader: CanonicalReader) => unknown): unknown {
  const reader = new CanonicalReader(fromHex(hex));
  try {
    const found = value(reader);
    // Bytes left over are a fault too: `0000` is a good 0 and then one byte too many.
    reader.end();
    return found;
  } catch (error) {
    // A `FormatError` has its code as its message.
    return (error as Error).message;
  }
}

test('each number has one form', () => {
  // `1817` says that one byte follows, but that byte is 23, and numbers below 24 must stand in the
  // first byte itself. `1b0020000000000000` is 2^53, in its right form but too large for `time`.
  const cases: [string, unknown][] = [
    ['17', 23],
    ['1818', 24],
    ['1817', 'NonCanonical'],
    ['190100', 256],
    ['1900ff', 'NonCanonical'],
    ['1a00010000', 65_536],
    ['1a0000ffff', 'NonCanonical'],
    ['1b0000000100000000', 2 ** 32],
    ['1b00000000ffffffff', 'NonCanonical'],
    ['1b001fffffffffffff', Number.MAX_SAFE_INTEGER],
    ['1b0020000000000000', 'Malformed'],
    ['1c', 'NonCanonical'],
    ['1f', 'NonCanonical'],
    ['20', 'NonCanonical'],
    ['19ff', 'Malformed'],
    ['', 'Malformed'],
    ['0000', 'NonCanonical'],
  ];
  for (const [hex, expected] of cases)
    expect(
      read(hex, (reader) => reader.time()),
      hex,
    ).toBe(expected);
});

test('texts, bytes, lists and maps keep to what is expected', () => {
  const text = (reader: CanonicalReader) => reader.text(4);
  const list = (reader: CanonicalReader) => reader.array(2, () => reader.uint());
  const map = (reader: CanonicalReader) => [reader.map(1, 2), reader.field(1).uint()];
  // `5affffffff01` promises 4 294 967 295 bytes, within the limit of 2^32, and has one. `a1180105`
  // is refused since its field number 1 takes two bytes.
  const cases: [string, (reader: CanonicalReader) => unknown, unknown][] = [
    ['6461096263', text, 'a\tbc'],
    ['63efbbbf', text, '\ufeff'],
    ['611b', text, 'Malformed'],
    ['61ff', text, 'Malformed'],
    ['656162636465', text, 'TooLarge'],
    ['420102', (reader) => [...reader.bytes(2)], [1, 2]],
    ['420102', (reader) => reader.bytes(3), 'Malformed'],
    ['420102', (reader) => reader.bytesUpTo(1), 'TooLarge'],
    // longer than the record is
    ['5affffffff01', (reader) => reader.bytesUpTo(2 ** 32), 'Malformed'],
    ['820102', list, [1, 2]],
    ['83010203', list, 'TooLarge'],
    ['9f0102ff', list, 'NonCanonical'],
    ['a10105', map, [1, 5]],
    ['a10205', map, 'NonCanonical'],
    ['a301050206', map, 'NonCanonical'],
    ['a1180105', map, 'NonCanonical'],
  ];
  for (const [hex, value, expected] of cases) expect(read(hex, value), hex).toEqual(expected);
});
