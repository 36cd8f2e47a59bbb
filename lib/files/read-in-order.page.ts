import { expect, test } from 'vitest';
import { cdp } from 'vitest/browser';
import { randomBytes, toHex } from '../crypto/bytes.ts';
import { sha256 } from '../crypto/hash.ts';
import { blobSha256Hex } from './envelope-blob.ts';

test('files are read to their end while the engine clears its memory', async () => {
  const bytes = randomBytes(4 * 1_048_576);
  const file = new Blob([bytes as BlobPart]);
  const hashes = Promise.all(Array.from({ length: 10 }, () => blobSha256Hex(file)));
  await cdp().send('HeapProfiler.collectGarbage');
  expect(new Set(await hashes)).toEqual(new Set([toHex(sha256(bytes))]));
});
