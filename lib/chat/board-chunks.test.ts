/*
 * Cuts changes into pieces and feeds these to an assembler out of order, repeated, contradictory
 * or unfinished. Each test makes its own assembler, because held pieces stay there between calls.
 * The tests can share one id, as pieces are held by sender and id.
 */
import { expect, test } from 'vitest';
import {
  type BoardBlob,
  type BoardChunk,
  createBoardChunkAssembler,
  readBoardChunk,
  splitBoardBlob,
} from './board-chunks.ts';

/**
 * 96 pieces of 22,528 bytes, so one byte more would need a 97th.
 */
const LARGEST = 2_162_688;
const ID = 'ab'.repeat(16);
const bytes = (length: number) => Uint8Array.from({ length }, (_, index) => index * 7);

test('the largest change travels in 96 pieces, and is put together once, whatever their order', () => {
  const chunks = splitBoardBlob('snapshot', bytes(LARGEST), ID);
  expect(chunks).toHaveLength(96);
  expect(chunks.every((chunk) => readBoardChunk(chunk))).toBe(true);
  const { add } = createBoardChunkAssembler();
  // 37 and 96 share no factor, so each index gets its own place: 0, 13, 26 and so on.
  const order = [...chunks.keys()].sort((a, b) => ((a * 37) % 96) - ((b * 37) % 96));
  // The 90 repeats begin the finished change anew and stay six pieces short.
  const found = [...order, ...order.slice(0, 90)].map((index) => add('ann', chunks[index] as (typeof chunks)[0]));
  const whole = found.filter((blob): blob is BoardBlob => blob !== null);
  expect(whole).toHaveLength(1);
  expect(whole[0]?.kind).toBe('snapshot');
  expect(Buffer.compare(whole[0]?.bytes ?? bytes(0), bytes(LARGEST))).toBe(0);
  expect(() => splitBoardBlob('update', bytes(LARGEST + 1), ID)).toThrow(
    'This board is too large to share in one piece',
  );
});

test('pieces of different senders do not mix, and a contradictory piece ends its change', () => {
  const { add } = createBoardChunkAssembler();
  const [one, two] = splitBoardBlob('update', bytes(30_000), ID);
  if (!one || !two) throw new Error('There should be two pieces.');
  expect(add('ann', one)).toBeNull();
  expect(add('bob', two)).toBeNull();
  expect(add('ann', { ...two, kind: 'snapshot' })).toBeNull();
  // The contradiction has discarded the first piece too, so this one starts again alone.
  expect(add('ann', two)).toBeNull();
  expect(add('bob', one)?.bytes).toHaveLength(30_000);
});

test('unfinished changes displace each other, but none of another sender', () => {
  const { add } = createBoardChunkAssembler();
  const partOf = (number: number, index: number) =>
    splitBoardBlob('update', bytes(30_000), String(number).padStart(32, '0'))[index] as BoardChunk;
  add('bob', partOf(0, 0));
  // With the one from bob, number 31 makes 33 changes, one above the limit, so number 0 goes.
  // Number 32 then displaces number 1.
  for (let number = 0; number <= 32; number++) add('ann', partOf(number, 0));
  expect(add('ann', partOf(32, 1))).not.toBeNull();
  expect(add('ann', partOf(0, 1))).toBeNull();
  expect(add('bob', partOf(0, 1))).not.toBeNull();
});
