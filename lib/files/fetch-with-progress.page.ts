import { expect, inject, test } from 'vitest';
import { randomBytes } from '../crypto/bytes.ts';
import { signEvent } from '../nostr/event.ts';
import { uploadEnvelopeBlob } from './blossom.ts';
import { blobSha256Hex } from './envelope-blob.ts';
import { fetchWithProgress } from './fetch-with-progress.ts';

const now = Math.floor(Date.now() / 1000);
const key = new Uint8Array(32).fill(1);
const upload = async (envelope: Blob, onSent: (bytes: number) => void, signal?: AbortSignal) =>
  uploadEnvelopeBlob(inject('files'), envelope, await blobSha256Hex(envelope), {
    fetch: fetchWithProgress(onSent),
    sign: async (event) => signEvent(event, key),
    now,
    signal,
  });
const envelope = () => new Blob([randomBytes(3_000_000) as BlobPart]);

test('an upload tells how much is out, and what the server answered', async () => {
  const sent: number[] = [];
  const blob = envelope();
  expect(await upload(blob, (bytes) => sent.push(bytes))).toMatchObject({ size: blob.size });
  expect(sent.at(-1)).toBe(blob.size);
});

test('an upload stops when it is told to', async () => {
  const stop = new AbortController();
  const stopped = upload(envelope(), () => stop.abort(), stop.signal);
  await expect(stopped).rejects.toThrow('The upload was cancelled.');
  await expect(upload(envelope(), () => {}, AbortSignal.abort())).rejects.toThrow('The upload was cancelled.');
});
