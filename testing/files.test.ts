/*
 * Runs the local Blossom server over real HTTP, through the nostr-tools client and through plain
 * fetch where a test needs a request of its own making. Each test starts a server for itself, and
 * only the folder test lets two of them share blobs. Two random keys act as two owners, and the
 * expected hashes are computed here instead of being taken from the server's answers.
 */
import { createHash } from 'node:crypto';
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { BlossomClient, createUploadAuth, encodeAuthorizationHeader } from 'nostr-tools/nipb7';
import { finalizeEvent, generateSecretKey } from 'nostr-tools/pure';
import { PlainKeySigner } from 'nostr-tools/signer';
import { expect, onTestFinished, test } from 'vitest';
import { type FilesOptions, startFiles } from './files.ts';

const [ann, bob] = [generateSecretKey(), generateSecretKey()];
/**
 * Seven bytes of ASCII: the size 7 below and the limit of 6 in the last test depend on this text.
 */
const photo = new Blob(['a photo'], { type: 'image/png' });
const hashOf = (text: string) => createHash('sha256').update(text).digest('hex');

async function start(options: FilesOptions = {}) {
  const files = await startFiles(options);
  // Registered as soon as the server is up, so a failed expectation later in the test still closes
  // it.
  onTestFinished(files.close);
  const client = (key: Uint8Array) => new BlossomClient(files.url, new PlainKeySigner(key));
  return { files, ann: client(ann), bob: client(bob) };
}

test('a blob is kept until its last owner deletes it', async () => {
  const { files, ann, bob } = await start();
  const { sha256, size, type, url } = await ann.uploadBlob(photo);
  expect({ sha256, size, type, url }).toEqual({
    sha256: hashOf('a photo'),
    size: 7,
    type: 'image/png',
    url: `${files.url}/${hashOf('a photo')}`,
  });
  expect(Buffer.from(await bob.download(sha256)).toString()).toBe('a photo');
  // The server looks a blob up by the 64 hex digits and ignores the extension.
  const head = await fetch(`${url}.png`, { method: 'HEAD' });
  expect([head.status, head.headers.get('content-length')]).toEqual([200, '7']);

  // Bob has uploaded nothing yet, so he is no owner. Once he sends the same bytes he is one too,
  // and Ann's delete takes away only her share.
  await expect(bob.delete(sha256)).rejects.toThrow('403');
  await bob.uploadBlob(photo);
  await ann.delete(sha256);
  await bob.check(sha256);
  await bob.delete(sha256);
  await expect(bob.check(sha256)).rejects.toThrow('404');
});

test('only an authorisation for just this upload is taken', async () => {
  const { files } = await start();
  // The signed hash defaults to that of the body. Passing another one signs for one blob and sends
  // a different one.
  const upload = async (body: string, options: Parameters<typeof createUploadAuth>[2], blob = hashOf(body)) => {
    const event = await createUploadAuth(async (draft) => finalizeEvent(draft, ann), blob, options);
    const headers = { Authorization: encodeAuthorizationHeader(event) };
    return (await fetch(`${files.url}/upload`, { method: 'PUT', body, headers })).status;
  };
  expect(await upload('good', { servers: files.url })).toBe(200);
  expect(await upload('other bytes', {}, hashOf('good'))).toBe(401);
  expect(await upload('expired', { expiration: 1_700_000_000 })).toBe(401);
  expect(await upload('elsewhere', { servers: 'https://files.example' })).toBe(401);
  // An empty body is answered before the authorisation is read, hence 400 and not 401.
  expect(await upload('', {})).toBe(400);
  expect((await fetch(`${files.url}/upload`, { method: 'PUT', body: 'nobody' })).status).toBe(401);
  expect((await fetch(`${files.url}/upload`)).status).toBe(405);
  expect([...files.blobs.keys()]).toEqual([hashOf('good')]);
});

test('a test can refuse a request', async () => {
  const { ann } = await start({ refuse: (method) => (method === 'PUT' ? 507 : undefined) });
  await expect(ann.uploadBlob(photo)).rejects.toThrow('507');
});

test('a file server with a folder goes on where its killed predecessor stopped', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quendle-files-'));
  onTestFinished(() => rmSync(folder, { recursive: true, maxRetries: 5 }));
  // This server is still running when the second one starts, so the second can know only what the
  // folder holds.
  const first = await start({ folder });
  const { sha256 } = await first.ann.uploadBlob(photo);
  const dropped = await first.ann.uploadBlob(new Blob(['dropped']));
  await first.ann.delete(dropped.sha256);
  writeFileSync(join(folder, `${hashOf('half')}.5`), 'ha'); // an upload that was never finished

  const second = await start({ folder });
  // One blob takes two files. The deleted blob and the unfinished upload have left none.
  expect(readdirSync(folder).sort()).toEqual([sha256, `${sha256}.json`]);
  expect(Buffer.from(await second.bob.download(sha256)).toString()).toBe('a photo');
  await expect(second.bob.delete(sha256)).rejects.toThrow('403');
  await second.ann.delete(sha256);
  expect(readdirSync(folder)).toEqual([]);
});

test('a server says before an upload what is too large for it', async () => {
  const { files, ann } = await start({ largestBlob: 6 });
  const ask = async (size: number) => {
    const headers = { 'X-SHA-256': hashOf('a photo'), 'X-Content-Length': `${size}` };
    return (await fetch(`${files.url}/upload`, { method: 'HEAD', headers })).status;
  };
  // The limit itself is allowed: 6 > 6 is false and gives 200, 7 > 6 gives 413.
  expect([await ask(6), await ask(7)]).toEqual([200, 413]);
  await expect(ann.uploadBlob(photo)).rejects.toThrow('413');
});
