import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { blobSha256Hex, openEnvelopeBlob, sealEnvelopeStream } from './envelope-blob.ts';
import { spoolOnDisk as createSpool, createUploadSpool, sweepUploadSpool } from './upload-spool.ts';

const openDirectory = () => navigator.storage.getDirectory();
const about = { name: 'film.webm', type: 'video/webm' };
const MEBIBYTES = 12;
const film = () => new Blob(Array.from({ length: MEBIBYTES }, (_, index) => new Uint8Array(1_048_576).fill(index)));

async function spoolFiles(): Promise<readonly string[]> {
  const names: string[] = [];
  for await (const name of (await openDirectory()).keys()) names.push(name);
  return names;
}

beforeEach(async () => {
  const directory = await openDirectory();
  for (const name of await spoolFiles()) await directory.removeEntry(name);
});

afterEach(() => void vi.restoreAllMocks());

test('a large file is sealed into one file on disk, which goes when its upload is over', async () => {
  const file = film();
  const sealed = await sealEnvelopeStream(file, about, { createSpool });
  expect(await spoolFiles()).toEqual([expect.stringMatching(/^\.quendle-upload-[0-9a-f]{32}\.pwenc$/)]);
  expect(await blobSha256Hex(sealed.envelope)).toBe(sealed.sha256);

  const opened = await openEnvelopeBlob(sealed.envelope, sealed.key);
  expect([opened.name, opened.size]).toEqual([about.name, file.size]);
  expect(await blobSha256Hex(opened.source)).toBe(await blobSha256Hex(file));
  await sealed.dispose();
  expect(await spoolFiles()).toEqual([]);
});

test('a file on disk is empty before it is removed, so that the engine does not count below nothing', async () => {
  const sizes: number[] = [];
  const remove = FileSystemDirectoryHandle.prototype.removeEntry;
  vi.spyOn(FileSystemDirectoryHandle.prototype, 'removeEntry').mockImplementation(async function (
    this: FileSystemDirectoryHandle,
    name,
  ) {
    sizes.push((await (await this.getFileHandle(name)).getFile()).size);
    return remove.call(this, name);
  });
  const sealed = await sealEnvelopeStream(film(), about, { createSpool });
  await sealed.dispose();
  expect(sizes).toEqual([0]);
});

test('a seal that is stopped in the middle leaves nothing on disk', async () => {
  const stop = new AbortController();
  const seen: number[] = [];
  const onProgress = (bytes: number) => {
    seen.push(bytes);
    stop.abort();
  };
  const sealing = sealEnvelopeStream(film(), about, { createSpool, signal: stop.signal, onProgress });
  await expect(sealing).rejects.toThrow(expect.objectContaining({ name: 'AbortError' }));
  expect(seen).toHaveLength(1);
  expect(await spoolFiles()).toEqual([]);
});

test('a full disk ends the seal with a sentence and leaves nothing', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const answers = `onmessage = ({ data }) => postMessage(data.bytes ? { error: 'full' } : { sha256: null })`;
  const openWorker = () => new Worker(URL.createObjectURL(new Blob([answers])));
  const createFullSpool = () => createUploadSpool({ openDirectory, openWorker });
  const sealing = sealEnvelopeStream(new Blob(['hello']), about, { createSpool: createFullSpool });
  await expect(sealing).rejects.toThrow('The encrypted file could not be written on this device.');
  expect(await spoolFiles()).toEqual([]);
});

test('an engine without byte streams and storage for files seals and opens them in memory', async () => {
  vi.spyOn(Blob.prototype, 'stream').mockImplementation(() => new ReadableStream());
  vi.spyOn(Navigator.prototype, 'storage', 'get').mockReturnValue(undefined as unknown as StorageManager);
  const file = film();
  const sealed = await sealEnvelopeStream(file, about, { createSpool });
  const opened = await openEnvelopeBlob(sealed.envelope, sealed.key);
  expect([opened.name, opened.size]).toEqual([about.name, file.size]);
  expect(await blobSha256Hex(opened.source)).toBe(await blobSha256Hex(file));
  vi.restoreAllMocks();
  // the same file, read in the usual way
  expect(await blobSha256Hex(opened.source)).toBe(await blobSha256Hex(file));
  expect(await spoolFiles()).toEqual([]);
});

test('what a page left behind is removed after a week, and nothing else', async () => {
  const directory = await openDirectory();
  await directory.getFileHandle('notes', { create: true });
  const spool = await createSpool();
  await spool?.finish();
  const week = 7 * 24 * 60 * 60 * 1000;
  expect(await sweepUploadSpool(openDirectory, Date.now() + week - 60_000)).toBe(0);
  expect(await sweepUploadSpool(openDirectory, Date.now() + week)).toBe(1);
  expect(await spoolFiles()).toEqual(['notes']);
});
