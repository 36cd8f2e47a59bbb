import { expect, onTestFinished, test, vi } from 'vitest';
import { toHex } from '../crypto/bytes.ts';
import { sha256 } from '../crypto/hash.ts';
import type { SpoolOrder } from './spool-worker.ts';

test('an envelope that meets a full disk is whole, because copies of other files make way for it', async () => {
  const disk: number[] = [];
  let space = 5;
  const write = (bytes: Uint8Array) => {
    if (space === 0) throw new DOMException('No space available', 'QuotaExceededError');
    const part = bytes.subarray(0, space);
    disk.push(...part);
    space -= part.length;
    return part.length;
  };
  const { deleteDatabase } = indexedDB;
  const removing = vi.spyOn(indexedDB, 'deleteDatabase').mockImplementation((name) => {
    space = 100;
    return deleteDatabase.call(indexedDB, name);
  });
  onTestFinished(() => removing.mockRestore());

  const answers: unknown[] = [];
  let order = (_order: SpoolOrder) => {};
  vi.stubGlobal('postMessage', (answer: unknown) => answers.push(answer));
  vi.stubGlobal('addEventListener', (_type: string, listener: (event: { data: SpoolOrder }) => void) => {
    order = (data) => listener({ data });
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  await import('./spool-worker.ts');

  const file = { createSyncAccessHandle: async () => ({ write, close() {} }) };
  order({ file: file as never });
  const envelope = Uint8Array.of(1, 2, 3, 4, 5, 6, 7, 8);
  for (const [start, end] of [
    [0, 3],
    [3, 7],
    [7, 8],
  ])
    order({ bytes: envelope.subarray(start, end) });
  order('close');
  await expect.poll(() => answers).toHaveLength(5);
  expect(disk).toEqual([...envelope]);
  expect(answers.at(-1)).toEqual({ sha256: toHex(sha256(envelope)) });
});
