import { expect, test } from 'vitest';
import { toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { encryptNip44 } from '../../crypto/nip44.ts';
import { deriveClientId, nextIdAfterReloadOrGap } from '../encoding/client-ids.ts';
import {
  BOARD_PRESENCE_KIND,
  BOARD_UPDATE_KIND,
  MAX_PART_BYTES,
  MAX_PARTS,
  MAX_UPDATE_BYTES,
} from '../encoding/kinds.ts';
import { type ReadPart, reassembleParts, splitIntoParts } from './parts.ts';
import { decodeBoardContent, sealBoardEnvelope } from './seal.ts';
import { BOARD, createMember, NOW } from './wire-fixture.ts';

const { cred, cert, device, scope } = await createMember();
const envelope = { v: 1, t: 'u', b: BOARD, e: 0, at: NOW } as const;
const seal = (payload: object, changes = {}) =>
  sealBoardEnvelope({ ...envelope, ...changes }, payload, { cred, cert }, scope.key);
/** How many zeros fill up the text. */
const padding = (content: string): number => {
  const opened = decodeBoardContent(content, scope.key, BOARD_UPDATE_KIND);
  return opened.ok ? String(opened.value.z).length : Number.NaN;
};

test('a text is filled up to the next of a few lengths', () => {
  const room = padding(seal({ f: '' }));
  expect(padding(seal({ f: 'a'.repeat(room) }))).toBe(0);
  expect(padding(seal({ f: 'a'.repeat(room + 1) }))).toBe(2047);
  expect(seal({ f: 'a'.repeat(room + 1) })).toHaveLength(5552);

  const k = Array.from({ length: 16 }, (_, index) => 2 ** 32 - 16 + index);
  const [y] = splitIntoParts(new Uint8Array(MAX_PART_BYTES), 1).map((part) => part.y);
  const fullest = seal({ k, sh: 'ab'.repeat(32), i: 63, of: 64, y }, { e: 1_000_000 });
  expect(32_768 - padding(fullest)).toBe(31_506);
  expect(() => seal({ y: 'a'.repeat(32_768) })).toThrow(/payload of \d+ bytes exceeds the largest padding bucket/);
});

test.each<[unknown, number, string, number?]>([
  [{ ...envelope, z: '' }, 1, 'unknown board event kind'],
  [{ ...envelope, t: 'p' }, BOARD_PRESENCE_KIND, 'content exceeds the maximum length for its kind', 4096],
  [{ ...envelope }, BOARD_UPDATE_KIND, 'decrypted length 2049 is not one of the padding buckets', 2049],
  [[], BOARD_UPDATE_KIND, 'payload is not a JSON object'],
  [envelope, BOARD_UPDATE_KIND, 'z is missing or not a string'],
  [{ ...envelope, z: '01' }, BOARD_UPDATE_KIND, 'z is not all zeros: "01"'],
  [{ ...envelope, v: 2, z: '' }, BOARD_UPDATE_KIND, 'v must be 1'],
  [{ ...envelope, t: 's', z: '' }, BOARD_UPDATE_KIND, 't (s) is not valid for this kind'],
  [{ ...envelope, b: 1, z: '' }, BOARD_UPDATE_KIND, 'b must be a string'],
  [{ ...envelope, e: 0.5, z: '' }, BOARD_UPDATE_KIND, 'e must be a safe integer'],
  [{ ...envelope, at: '1', z: '' }, BOARD_UPDATE_KIND, 'at must be a safe integer'],
])('refuses %o', (value, kind, reason, length = 2048) => {
  // JSON may end in blanks
  const content = encryptNip44(JSON.stringify(value).padEnd(length), scope.key);
  expect(decodeBoardContent(content, scope.key, kind)).toEqual({ ok: false, reason });
});

const read = (bytes: Uint8Array, cap = MAX_PARTS.u): ReadPart[] =>
  splitIntoParts(bytes, cap).map(({ i, of }) => {
    return { i, of, yBytes: bytes.slice(i * MAX_PART_BYTES, (i + 1) * MAX_PART_BYTES) };
  });

test('parts make the whole in any order, and nothing else', () => {
  for (const [length, count] of [
    [0, 1],
    [MAX_PART_BYTES, 1],
    [MAX_PART_BYTES + 1, 2],
    [MAX_UPDATE_BYTES, 64],
  ] as const) {
    const bytes = new Uint8Array(length).fill(7);
    const parts = read(bytes);
    expect(parts).toHaveLength(count);
    expect(reassembleParts(parts.toReversed(), toHex(sha256(bytes)))).toEqual({ ok: true, value: bytes });
  }
  expect(() => splitIntoParts(new Uint8Array(MAX_UPDATE_BYTES), MAX_PARTS.m)).toThrow(
    'part count 64 exceeds the cap of 4',
  );

  const [first, second] = read(new Uint8Array(MAX_PART_BYTES + 1)) as [ReadPart, ReadPart];
  const cases: [ReadPart[], string][] = [
    [[], 'no parts supplied'],
    [[first, { ...second, of: 3 }], 'parts disagree on of'],
    [[first, first, second], 'expected 2 parts, got 3'],
    [[first, { ...first, yBytes: second.yBytes }], 'duplicate index 0 with differing bytes'],
    [[first, first], 'missing part indices'],
    [[first, second], 'sha256 mismatch: expected ab, got '],
  ];
  for (const [parts, reason] of cases) {
    expect(reassembleParts(parts, 'ab')).toEqual({ ok: false, reason: expect.stringContaining(reason) });
  }
});

test('a device writes under ids of its own', () => {
  expect([0, 1].map((k) => deriveClientId(BOARD, device, k))).toEqual([6042504249390078, 1174685266988488]);
  expect(() => deriveClientId('room', device, 0)).toThrow('invalid boardId: "room"');
  expect(() => deriveClientId(BOARD, device.toUpperCase(), 0)).toThrow('devicePubkey must be 32-byte lowercase hex');
  expect(() => deriveClientId(BOARD, device, 2 ** 32)).toThrow('k out of u32 range: 4294967296');
  expect(nextIdAfterReloadOrGap(2 ** 32 - 2)).toBe(2 ** 32 - 1);
  expect(() => nextIdAfterReloadOrGap(2 ** 32 - 1)).toThrow('no further per-board device counter is available');
});
