import { expect, inject, test, vi } from 'vitest';
import { randomBytes, toHex } from '../crypto/bytes.ts';
import { sha256 } from '../crypto/hash.ts';
import { signEvent } from '../nostr/event.ts';
import { uploadEnvelopeBlob } from './blossom.ts';
import { blobSha256Hex } from './envelope-blob.ts';
import { fetchWithProgress } from './fetch-with-progress.ts';

const now = Math.floor(Date.now() / 1000);
const key = new Uint8Array(32).fill(1);
const upload = async (
  envelope: Blob,
  onSent: (bytes: number) => void,
  signal?: AbortSignal,
  server = inject('files'),
) =>
  uploadEnvelopeBlob(server, envelope, await blobSha256Hex(envelope), {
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

test('no file follows a server that sends it elsewhere', async () => {
  const blob = envelope();
  const uploaded = upload(blob, () => {}, undefined, inject('movedFiles'));
  await expect(uploaded).rejects.toThrow('Could not reach 127.0.0.1.');
  const { status } = await fetch(`${inject('movedFiles')}/${await blobSha256Hex(blob)}`);
  expect(status).toBe(404);
});

test('a server whose refusals no page may read gets the file all the same', async () => {
  const blob = envelope();
  vi.spyOn(window, 'fetch').mockRejectedValueOnce(new TypeError('Failed to fetch'));
  expect(await upload(blob, () => {})).toMatchObject({ size: blob.size });
});

test('an upload stops when it is told to', async () => {
  const stop = new AbortController();
  const stopped = upload(envelope(), () => stop.abort(), stop.signal);
  await expect(stopped).rejects.toThrow('The upload was cancelled.');
});

test('an upload that was stopped before it began never begins', async () => {
  const sent = vi.fn();
  const late = uploadEnvelopeBlob(inject('files'), new Blob(['late']), toHex(sha256('late')), {
    fetch: fetchWithProgress(sent),
    sign: async (event) => signEvent(event, key),
    now,
    signal: AbortSignal.abort(),
  });
  await expect(late).rejects.toThrow('The upload was cancelled.');
  expect(sent).not.toHaveBeenCalled();
});
