import { createReadStream } from 'node:fs';
import { open, rm } from 'node:fs/promises';
import type { Clock } from '../../../lib/flow/clock.ts';
import { boundedDigest, Unverified, type Update } from './update-manifest.ts';

export type DownloadNeeds = { readonly fetch: typeof fetch; readonly clock: Clock };

const MAX_MANIFEST_BYTES = 65_536;
const SILENCE_MS = 60_000;

/** A server's answer, part by part. A server that sends nothing for a minute is given up. */
async function* partsOf(address: string, { fetch, clock }: DownloadNeeds): AsyncGenerator<Uint8Array> {
  const end = new AbortController();
  const wait = () => clock.later(() => end.abort(new Error(`${address} fell silent`)), SILENCE_MS);
  let heard = wait();
  try {
    const response = await fetch(address, { cache: 'no-store', signal: end.signal });
    if (!response.ok || !response.body) throw new Error(`${address} answered ${response.status}`);
    for await (const part of response.body) {
      heard();
      yield part;
      heard = wait();
    }
  } finally {
    heard();
    end.abort(); // ends the request when the caller does not read the whole answer
  }
}

export async function fetchManifestFile(address: string, needs: DownloadNeeds): Promise<Uint8Array> {
  const parts: Uint8Array[] = [];
  let bytes = 0;
  for await (const part of partsOf(address, needs)) {
    bytes += part.length;
    if (bytes > MAX_MANIFEST_BYTES) throw new Error('manifest is too large');
    parts.push(part);
  }
  return Buffer.concat(parts);
}

/** Writes a server's answer into a file. Gives its length and digest. Removes the file when the answer breaks off. */
export async function download(address: string, file: string, limit: number, needs: DownloadNeeds) {
  const digest = boundedDigest(limit);
  try {
    const output = await open(file, 'w', 0o600);
    try {
      for await (const part of partsOf(address, needs)) {
        digest.update(part);
        await output.writeFile(part);
      }
    } finally {
      await output.close();
    }
    return digest.finish();
  } catch (error) {
    await rm(file, { force: true });
    throw error;
  }
}

/** Downloads an archive, which has to be the one that was signed. */
export async function downloadArchive(address: string, file: string, update: Update, needs: DownloadNeeds) {
  const found = await download(address, file, update.bytes, needs);
  if (isSigned(found, update)) return;
  await rm(file);
  throw new Unverified('download does not match the signed manifest');
}

/** Whether a file is that archive already. */
export async function isArchive(file: string, update: Update): Promise<boolean> {
  const digest = boundedDigest(update.bytes);
  try {
    for await (const part of createReadStream(file)) digest.update(part);
    return isSigned(digest.finish(), update);
  } catch {
    return false; // there is none, or a longer one
  }
}

const isSigned = (found: Pick<Update, 'bytes' | 'sha256'>, { bytes, sha256 }: Update) =>
  found.bytes === bytes && found.sha256 === sha256;
