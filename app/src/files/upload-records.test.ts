import { afterEach, expect, test, vi } from 'vitest';
import { personInMemory } from '../records/records-fixture.ts';
import { keepUploadsApart, readUploadRecords, recordUpload } from './upload-records.ts';

const roomId = 'ab'.repeat(32);
const KEY = `quendle.uploads.v1.${roomId}`;
const upload = (index: number) => {
  const sha256 = index.toString(16).padStart(64, '0');
  return { url: `https://files.example/${sha256}`, sha256 };
};

afterEach(() => void vi.restoreAllMocks());

test('the newest thousand uploads of a room are known, each once', () => {
  const store = personInMemory();
  recordUpload(store, roomId, upload(7));
  expect(store.get(KEY)).toBe(JSON.stringify([{ ...upload(7), key: 'device' }]));

  const full = Array.from({ length: 1000 }, (_, index) => ({ ...upload(index), key: 'device' }));
  store.set(KEY, JSON.stringify(full));
  recordUpload(store, roomId, upload(1000));
  recordUpload(store, roomId, upload(5));
  const indexes = readUploadRecords(store, roomId).map(({ sha256 }) => Number.parseInt(sha256, 16));
  expect([indexes.length, indexes[0], indexes.at(-1), new Set(indexes).size]).toEqual([1000, 1, 5, 1000]);
});

test('damaged entries hide no others', () => {
  const good = { ...upload(1), key: 'device' };
  const bad = [null, 'text', { url: good.url }, { ...good, url: 7 }, { ...good, sha256: 'AB'.repeat(32) }];
  const store = personInMemory([[KEY, JSON.stringify([...bad, good])]]);
  expect(readUploadRecords(store, roomId)).toEqual([good]);
  store.set(KEY, '[{');
  expect(readUploadRecords(store, roomId)).toEqual([]);
});

test('an upload that cannot be noted is no failed upload, and leaves a word in the log', () => {
  const warned = vi.spyOn(console, 'warn').mockReturnValue();
  const set = () => {
    throw new Error('full');
  };
  recordUpload({ ...personInMemory(), set }, roomId, upload(1));
  expect(warned).toHaveBeenCalledOnce();
});

test('a full disk lets no upload pass for one of the device’s next key', () => {
  const store = personInMemory();
  recordUpload(store, roomId, upload(1));
  vi.spyOn(console, 'warn').mockReturnValue();
  const set = () => {
    throw new Error('full');
  };
  keepUploadsApart({ ...store, set }, roomId, new Uint8Array(32).fill(1));
  expect(readUploadRecords(store, roomId)).toEqual([]);
});
