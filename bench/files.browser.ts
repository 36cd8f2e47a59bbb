import { startAesGcm } from '../lib/crypto/aes-gcm.ts';
import { randomBytes } from '../lib/crypto/bytes.ts';
import { openEnvelopeBlob, type SpooledFile, sealEnvelopeStream } from '../lib/files/envelope-blob.ts';
import { readInOrder } from '../lib/files/read-in-order.ts';
import { spoolOnDisk } from '../lib/files/upload-spool.ts';

const MEBIBYTE = 1_048_576;
const NAME = 'film.webm';

const ownFiles = () => navigator.storage.getDirectory();
const film = async () => (await (await ownFiles()).getFileHandle(NAME)).getFile();

/** A file on disk, as a person would pick one. */
async function writeFilm(mebibytes: number): Promise<void> {
  const writer = await (await (await ownFiles()).getFileHandle(NAME, { create: true })).createWritable();
  for (let index = 0; index < mebibytes; index++) await writer.write(randomBytes(MEBIBYTE) as Uint8Array<ArrayBuffer>);
  await writer.close();
}

let sealed: SpooledFile | null = null;

const jobs = {
  async seal() {
    await sealed?.dispose();
    sealed = await sealEnvelopeStream(await film(), { name: NAME, type: 'video/webm' }, { createSpool: spoolOnDisk });
  },
  async open() {
    if (sealed) await openEnvelopeBlob(sealed.envelope, sealed.key);
  },
  /** The engine's AES-GCM over the same bytes, piece by piece. Nothing is hashed or kept. */
  async bare() {
    const file = await film();
    const aes = await startAesGcm(new Uint8Array(32));
    const reader = readInOrder(file);
    let memory = new Uint8Array(MEBIBYTE);
    for (let at = 0; at < file.size; at += MEBIBYTE) {
      memory = await reader.fill(memory, 0, MEBIBYTE);
      await aes.seal(memory, new Uint8Array(12), new Uint8Array(60));
    }
  },
} satisfies Record<string, () => Promise<void>>;

export type FileJob = keyof typeof jobs;

/** Milliseconds. */
async function time(name: FileJob): Promise<number> {
  const startedAt = performance.now();
  await jobs[name]();
  return performance.now() - startedAt;
}

Object.assign(globalThis, { writeFilm, time });
