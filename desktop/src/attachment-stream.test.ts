import { runInNewContext } from 'node:vm';
import { expect, test } from 'vitest';
import {
  AttachmentStream,
  MAX_ATTACHMENT_BYTES,
  MAX_ATTACHMENT_CHUNK_BYTES,
  MAX_ATTACHMENT_CHUNKS,
  normaliseAttachmentChunk,
  parseAttachmentRange,
  validateAttachmentMetadata,
} from './attachment-stream.ts';

const picture = { name: 'cat.png', type: 'image/png', kind: 'image', size: 10 } as const;
const streamOf = (size: number) => new AttachmentStream('a'.repeat(64), { ...picture, size });
const bytes = (...values: number[]) => Uint8Array.from(values);

test('metadata keeps its four fields and nothing else', () => {
  expect(validateAttachmentMetadata({ ...picture, path: '/etc/passwd' })).toEqual(picture);
  expect(validateAttachmentMetadata(runInNewContext(`(${JSON.stringify(picture)})`))).toEqual(picture);
  const largest = { name: 'ü'.repeat(255), type: 'video/mp4', kind: 'video', size: MAX_ATTACHMENT_BYTES };
  expect(validateAttachmentMetadata(largest)).toEqual(largest);
});

test.each([
  ['a list', [picture]],
  ['nothing', null],
  ['no name', { ...picture, name: '' }],
  ['a name of 256 characters', { ...picture, name: 'a'.repeat(256) }],
  ['a name with a line feed', { ...picture, name: 'a\nb' }],
  ['a name with a delete character', { ...picture, name: 'a\u007fb' }],
  ['a type of another kind', { ...picture, type: 'video/mp4' }],
  ['a type with parameters', { ...picture, type: 'image/png; q=1' }],
  ['a document', { ...picture, type: 'application/pdf', kind: 'pdf' }],
  ['no bytes', { ...picture, size: 0 }],
  ['half a byte', { ...picture, size: 1.5 }],
  ['a size in words', { ...picture, size: '10' }],
  ['too many bytes', { ...picture, size: MAX_ATTACHMENT_BYTES + 1 }],
])('metadata is refused: %s', (_, metadata) => {
  expect(validateAttachmentMetadata(metadata)).toBeNull();
});

test('a chunk is copied, whatever window it comes from', () => {
  const mine = bytes(1, 2, 3);
  for (const chunk of [mine, mine.buffer, Buffer.from(mine)]) {
    const copy = normaliseAttachmentChunk(chunk);
    expect(copy).toEqual(bytes(1, 2, 3));
    expect(copy?.buffer).not.toBe((chunk as Uint8Array).buffer ?? chunk);
  }
  expect(normaliseAttachmentChunk(runInNewContext('Uint8Array.of(1, 2, 3)'))).toEqual(mine);
  expect(normaliseAttachmentChunk(mine.subarray(1, 2))).toEqual(bytes(2));
  for (const other of [[1, 2], 'text', null, { length: 1, 0: 1 }, new Uint8Array(MAX_ATTACHMENT_CHUNK_BYTES + 1)]) {
    expect(normaliseAttachmentChunk(other)).toBeNull();
  }
});

test('a filled stream gives any span, without copying', async () => {
  const stream = streamOf(6);
  const ready = stream.ready();
  expect(stream.write(bytes(0, 1, 2), false)).toBe(true);
  expect(stream.write(bytes(3, 4, 5), false)).toBe(true);
  expect([stream.received, stream.complete, stream.range(0, 1)]).toEqual([6, false, null]);
  expect(stream.write(bytes(), true)).toBe(true);
  expect(await ready).toBe(true);

  expect(stream.range(0, 5)).toEqual([bytes(0, 1, 2), bytes(3, 4, 5)]);
  expect(stream.range(2, 3)).toEqual([bytes(2), bytes(3)]);
  expect(stream.range(3, 3)).toEqual([bytes(3)]);
  expect(stream.range(3, 3)?.[0]?.buffer).toBe(stream.range(5, 5)?.[0]?.buffer);
  for (const [start, end] of [
    [0, 6],
    [-1, 2],
    [3, 2],
    [0.5, 2],
  ] as const)
    expect(stream.range(start, end)).toBeNull();

  expect(stream.write(bytes(9), true), 'a write after the end does no harm').toBe(false);
  expect(stream.active).toBe(true);
  stream.invalidate();
  expect([stream.active, stream.complete, stream.received, stream.range(0, 1)]).toEqual([false, false, 0, null]);
});

test.each([
  ['an empty chunk before the end', bytes(), false],
  ['more than was declared', bytes(1, 2, 3, 4), false],
  ['an end that comes too early', bytes(1), true],
  ['a mark that is no boolean', bytes(1), 1],
  ['no bytes', 'abc', false],
])('a stream ends for good with %s', async (_, chunk, finish) => {
  const stream = streamOf(5);
  stream.write(bytes(1, 2), false);
  expect(stream.write(chunk, finish)).toBe(false);
  expect(await stream.ready()).toBe(false);
  expect(stream.write(bytes(3, 4, 5), true)).toBe(false);
});

test('a stream holds a limited number of chunks, and may still end after the last', () => {
  const [full, over] = [streamOf(MAX_ATTACHMENT_CHUNKS), streamOf(MAX_ATTACHMENT_CHUNKS + 1)];
  for (const stream of [full, over]) {
    for (let i = 0; i < MAX_ATTACHMENT_CHUNKS; i++) expect(stream.write(bytes(1), false)).toBe(true);
  }
  expect(full.write(bytes(), true)).toBe(true);
  expect(over.write(bytes(1), true)).toBe(false);
});

test.each([
  [undefined, 0, 999],
  ['bytes=0-', 0, 999],
  ['bytes=10-19', 10, 19],
  ['bytes=999-999', 999, 999],
  ['bytes=990-5000', 990, 999],
  ['bytes=-100', 900, 999],
  ['bytes=-2000', 0, 999],
])('of 1000 bytes, %s asks for %i to %i', (header, start, end) => {
  expect(parseAttachmentRange(header, 1000)).toEqual({ start, end });
});

test.each([
  '',
  'bytes=',
  'bytes=-',
  'bytes=-0',
  'bytes=1000-',
  'bytes=5-4',
  'bytes=0-1,5-6',
  'bytes= 0-1',
  'Bytes=0-1',
  'bytes=0-99999999999999999999',
])('the range "%s" cannot be satisfied', (header) => {
  expect(parseAttachmentRange(header, 1000)).toBeNull();
});
