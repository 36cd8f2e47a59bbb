import { afterEach, expect, test, vi } from 'vitest';
import { createUploadHolds, lostHeldAttachments } from './upload-holds.ts';

const roomId = 'ab'.repeat(32);

const createHold = (inRoom = roomId) => ({
  ...{ roomId: inRoom, envelope: new Blob(['an envelope']), reason: 'unreachable' as const },
  dispose: vi.fn(async () => {}),
});

afterEach(() => void vi.restoreAllMocks());

test('an envelope is held until its draft and its message are gone', async () => {
  const holds = createUploadHolds();
  const [drafted, sent, gone] = [createHold(), createHold(), createHold()];
  await holds.hold('drafted', drafted);
  await holds.hold('sent', sent);
  await holds.hold('gone', gone);
  holds.attach(['sent', 'unknown'], 'message');

  await holds.sweep({ draftHashes: ['drafted'], messageIds: ['message'] });
  expect([drafted, sent, gone].map(({ dispose }) => dispose.mock.calls.length)).toEqual([0, 0, 1]);
  expect(holds.get('sent')?.envelope).toBe(sent.envelope);

  await holds.sweep({ draftHashes: [], messageIds: ['another'] });
  await holds.release('sent');
  await holds.clear(roomId);
  expect([drafted, sent, gone].map(({ dispose }) => dispose.mock.calls.length)).toEqual([1, 1, 1]);
});

test('of two envelopes of one file the first stays', async () => {
  const holds = createUploadHolds();
  const [first, second] = [createHold(), createHold()];
  await holds.hold('file', first);
  await holds.hold('file', second);
  expect(holds.get('file')).toBe(first);
  expect([first, second].map(({ dispose }) => dispose.mock.calls.length)).toEqual([0, 1]);
});

test('a room takes only its own files with it, also when one of them cannot be removed', async () => {
  const warned = vi.spyOn(console, 'warn').mockReturnValue();
  const holds = createUploadHolds();
  const [stuck, own, other] = [createHold(), createHold(), createHold('cd'.repeat(32))];
  stuck.dispose.mockRejectedValue(new Error('busy'));
  await holds.hold('stuck', stuck);
  await holds.hold('own', own);
  await holds.hold('other', other);

  await holds.clear(roomId);
  await holds.clear(roomId);
  expect([stuck, own, other].map(({ dispose }) => dispose.mock.calls.length)).toEqual([1, 1, 0]);
  expect(warned).toHaveBeenCalledOnce();
  expect(holds.get('other')).toBe(other);
});

test('an attachment is lost when it waited and nobody holds its envelope any more', async () => {
  const holds = createUploadHolds();
  const attach = (sha256: string) => ({ url: `https://one.example/${sha256}`, sha256, key: '' });
  const [held, lost, uploaded] = [attach('held'), attach('lost'), attach('uploaded')];
  await holds.hold('held', createHold());
  expect(lostHeldAttachments([held, lost, uploaded], new Set([held, lost]), holds)).toEqual([lost]);
});
