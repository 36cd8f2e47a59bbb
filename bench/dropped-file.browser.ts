import { startAesGcm } from '../lib/crypto/aes-gcm.ts';
import { randomBytes } from '../lib/crypto/bytes.ts';
import { uploadAuthorisation } from '../lib/files/blossom.ts';
import { blossomAuthorizationHeader } from '../lib/files/blossom-request.ts';
import { blobSha256Hex } from '../lib/files/envelope-blob.ts';
import { readInOrder } from '../lib/files/read-in-order.ts';
import { signEvent } from '../lib/nostr/event.ts';

const MEBIBYTE = 1_048_576;
const KEY = new Uint8Array(32).fill(1);
const AN_HOUR = 3600;

let film = new Blob();
let server = '';
let hash = '';
let authorisation = '';

/** The same bytes are sent each time: what the server wants to know of them is worked out once. */
async function prepare(size: number, url: string): Promise<void> {
  const pieces: Uint8Array[] = [];
  for (let left = size; left > 0; left -= MEBIBYTE) pieces.push(randomBytes(Math.min(left, MEBIBYTE)));
  film = new Blob(pieces as BlobPart[]);
  server = url;
  hash = await blobSha256Hex(await seal());
  const wanted = uploadAuthorisation(hash, server, Math.floor(Date.now() / 1000), AN_HOUR);
  authorisation = blossomAuthorizationHeader(signEvent(wanted, KEY));
}

async function seal(): Promise<Blob> {
  const aes = await startAesGcm(KEY);
  const reader = readInOrder(film);
  const sealed: Uint8Array[] = [];
  let memory = new Uint8Array(MEBIBYTE);
  for (let at = 0; at < film.size; at += MEBIBYTE) {
    const length = Math.min(MEBIBYTE, film.size - at);
    memory = await reader.fill(memory, 0, length);
    sealed.push(await aes.seal(memory.subarray(0, length), new Uint8Array(12), new Uint8Array()));
  }
  return new Blob(sealed as BlobPart[]);
}

/** Milliseconds. */
async function time(): Promise<number> {
  const startedAt = performance.now();
  const body = await seal();
  const headers = { Authorization: authorisation };
  const { status } = await fetch(`${server}/upload`, { method: 'PUT', headers, body });
  const fetched = await (await fetch(`${server}/${hash}`, { cache: 'no-store' })).blob();
  if (status !== 200 || fetched.size !== body.size) throw new Error('The file did not come back.');
  return performance.now() - startedAt;
}

Object.assign(globalThis, { prepare, time });
