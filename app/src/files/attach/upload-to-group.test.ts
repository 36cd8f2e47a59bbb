import { expect, test, vi } from 'vitest';
import { openEnvelopeBlob } from '../../../../lib/files/envelope-blob.ts';
import { createMemorySpool } from '../../../../lib/files/upload-spool.ts';
import type { GroupUpload } from '../group-storage/group-storage.ts';
import type { HoldReason } from '../group-storage/group-storage-error.ts';
import type { RoomStorage } from '../group-storage/room-storage.ts';
import { createUploadHolds } from '../group-storage/upload-holds.ts';
import { createGroupUpload } from './upload-to-group.ts';

const NODE = 'https://node.example';
const roomId = 'ab'.repeat(32);
const held = (reason: HoldReason): GroupUpload => ({ status: 'held', reason, detail: '' });

function prepare(answer: GroupUpload, nodes = [`https://${'a'.repeat(56)}.onion`, NODE]) {
  const holds = createUploadHolds();
  const remember = vi.fn();
  const keep = vi.fn(async () => {});
  const storage = { nodes, group: { upload: async () => answer } } as unknown as RoomStorage;
  const upload = createGroupUpload({
    roomId,
    storage,
    holds,
    remember,
    keep,
    clean: async () => new File(['clean'], 'letter.txt'),
    createSpool: async () => createMemorySpool(),
    fetchWithProgress: () => fetch,
  });
  const order = { signal: new AbortController().signal, onProgress() {} };
  return { holds, remember, keep, send: () => upload(new File(['with a name in it'], 'letter.txt'), order) };
}

test('a file for sleeping computers waits on this device, cleaned and encrypted', async () => {
  const { send, holds, remember } = prepare(held('unreachable'));
  const { attachment, waits } = await send();
  const { sha256, key } = attachment;
  expect([waits, attachment.url]).toEqual(['unreachable', `${NODE}/${sha256}`]);
  const hold = holds.get(sha256);
  expect(await (await openEnvelopeBlob(hold?.envelope as Blob, key)).source.text()).toBe('clean');
  expect(remember).not.toHaveBeenCalled();
});

test('a file that one of them has taken can be deleted there one day, and opened here while it is off', async () => {
  const url = `${NODE}/there`;
  const { send, holds, remember, keep } = prepare({ status: 'stored', url, base: NODE, size: 1 });
  const { attachment, waits } = await send();
  expect([waits, attachment.url, holds.get(attachment.sha256)]).toEqual([undefined, url, null]);
  expect(remember).toHaveBeenCalledExactlyOnceWith({ url, sha256: attachment.sha256 });
  expect(keep).toHaveBeenCalledExactlyOnceWith(attachment.sha256, expect.any(Blob));
  // the program may end while a large copy is written
  expect(remember).toHaveBeenCalledBefore(keep);
});

test('what the person can mend is said at once, and keeps no file waiting', async () => {
  await expect(prepare(held('clock')).send()).rejects.toThrow('This device’s clock is wrong');
  await expect(prepare(held('unreachable'), []).send()).rejects.toThrow('This group has no storage right now.');
  const hidden = ['http://localhost:8080'];
  await expect(prepare(held('unreachable'), hidden).send()).rejects.toThrow('not somewhere this app can reach');
});
