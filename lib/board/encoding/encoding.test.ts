import { describe, expect, test } from 'vitest';
import * as Y from 'yjs';
import { fromHex, toHex } from '../../crypto/bytes.ts';
import { canonicalDigest, canonicalJson } from './canonical-json.ts';
import { canonicalStateVector, decodeCanonicalStateVector, encodeCanonicalStateVector } from './state-vector.ts';

describe('canonical JSON', () => {
  test.each([
    [{ b: 1, a: [true, null, undefined], aa: 'é"' }, '{"a":[true,null,null],"aa":"é\\"","b":1}'],
    [{ '😀': 1, '\uffee': 2, '😀a': 3 }, '{"\uffee":2,"😀":1,"😀a":3}'],
    [{ left: undefined }, '{"left":null}'],
  ])('%j', (value, text) => expect(canonicalJson(value)).toBe(text));

  test('a value without a text is refused, and so is one that others would get in another form', () => {
    expect(() => canonicalJson({ a: 1n })).toThrow('canonicalJson: unsupported value type bigint');
    expect(() => canonicalDigest({ title: '😀'.slice(0, 1) })).toThrow('cut in the middle');
  });

  test('digest', () => {
    expect(canonicalDigest({})).toBe('44136fa355b3678a1146ad16f7e8649e94fb4fc21fe77e8310c060f61caaff8a');
  });
});

describe('state vector', () => {
  const VECTOR = '030500c89bbfd0eb8b8b02ac02fee7daba82f4dd0a80808008';

  test('has the same bytes whatever the order', () => {
    const entries = new Map([
      [6042504249390078, 16777216],
      [5, 0],
      [1174685266988488, 300],
    ]);
    expect(toHex(encodeCanonicalStateVector(entries))).toBe(VECTOR);
    expect(decodeCanonicalStateVector(fromHex(VECTOR))).toEqual({ ok: true, entries });
  });

  test('tells how far a document has come', () => {
    const doc = new Y.Doc();
    expect(toHex(canonicalStateVector(doc))).toBe('00');
    doc.clientID = 7;
    doc.getMap('meta').set('name', 'Tea');
    expect(toHex(canonicalStateVector(doc))).toBe('010701');
  });

  test.each([
    ['', 'malformed canonical state vector: '],
    ['0201', 'canonical state vector entry count exceeds its bytes'],
    ['ffffffffffffffff7f', 'malformed canonical state vector: '],
    ['0205000500', 'client ids not strictly ascending at entry 1'],
    ['01050000', 'trailing bytes after declared entry count'],
    ['01850001', 'non-canonical varuint encoding'],
    ['8000', 'non-canonical varuint encoding'],
    ['020500ff', 'malformed canonical state vector: '],
  ])('refuses %s', (hex, reason) => {
    const decoded = decodeCanonicalStateVector(fromHex(hex));
    expect(decoded).toEqual({ ok: false, reason: expect.stringContaining(reason) });
  });

  test('anything but bytes is refused', () => {
    expect(decodeCanonicalStateVector([0])).toEqual({ ok: false, reason: 'canonical state vector must be bytes' });
  });
});
