import { expect, test, vi } from 'vitest';
import { createUploadHolds } from './upload-holds.ts';

const roomId = 'ab'.repeat(32);

const createHold = (inRoom = roomId) => ({
  roomId: inRoom,
  envelope: new Blob(['an envelope']),
  reason: 'unreachable' as const,
  dispose: vi.fn(async () => {}),
});

test('of two envelopes of one file the first stays', async () => {
  const holds = createUploadHolds();
  const [first, second] = [createHold(), createHold()];
  await holds.hold('file', first);
  await holds.hold('file', second);
  expect(holds.get('file')).toBe(first);
  expect([first, second].map(({ dispose }) => dispose.mock.calls.length)).toEqual([0, 1]);
});

test('a room that is forgotten takes only its own files with it, also when one of them cannot be removed', async () => {
  const warned = vi.spyOn(console, 'warn').mockReturnValueOnce();
  const holds = createUploadHolds();
  const [stuck, own, other] = [createHold(), createHold(), createHold('cd'.repeat(32))];
  stuck.dispose.mockRejectedValue(new Error('busy'));
  await holds.hold('stuck', stuck);
  await holds.hold('own', own);
  await holds.hold('other', other);

  for (let time = 0; time < 2; time++) await holds.keepThoseOf((room) => room !== roomId);
  expect([stuck, own, other].map(({ dispose }) => dispose.mock.calls.length)).toEqual([1, 1, 0]);
  expect(warned).toHaveBeenCalledOnce();
  expect(holds.get('other')).toBe(other);
});
