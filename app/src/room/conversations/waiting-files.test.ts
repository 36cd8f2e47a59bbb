import { expect, test, vi } from 'vitest';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { createFakeClock, settleQuickly } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { readyAttachments, withAttachments } from '../../files/attach/file-tray.ts';
import type { GroupUpload } from '../../files/group-storage/group-storage.ts';
import { GROUP_STORAGE_NOTICES } from '../../files/group-storage/group-storage-error.ts';
import type { RoomStorage } from '../../files/group-storage/room-storage.ts';
import { createAnnsDevice, createReader } from './windows-fixture.ts';

const NODE = 'https://node.example';
const sha256 = '12'.repeat(32);
const photo = { url: `${NODE}/${sha256}`, sha256, key: '34'.repeat(32), name: 'goat.png', type: 'image/png', size: 9 };
const ASLEEP = 'Waiting for the group’s storage.';

/** Ann has added a photo while the only computer of her group sleeps, and Ben keeps the room. */
async function meet() {
  const world = { clock: createFakeClock(undefined, settleQuickly), relay: createMemoryRelay() };
  const { clock, relay } = world;
  const device = createAnnsDevice(world);
  const ben = await createReader(world);
  const wakes = createListeners();
  let isAwake = false;
  const upload = vi.fn(async (): Promise<GroupUpload> => {
    if (isAwake) return { status: 'stored', url: photo.url, base: NODE, size: 9 };
    return { status: 'held', reason: 'unreachable', detail: ASLEEP };
  });
  const storage = { nodes: [NODE], group: { upload }, onChange: wakes.add } as unknown as RoomStorage;
  const openWindow = () => device.openWindow(undefined, storage);
  const window = await openWindow();
  const dispose = vi.fn(async () => {});
  const { roomId } = window.room.session;
  await window.holds.hold(sha256, { roomId, envelope: new Blob(['sealed']), reason: 'unreachable', dispose });
  const { draft } = window.room;
  draft.keepFiles(withAttachments(draft.files, [photo], () => 'unreachable'));
  return {
    clock,
    relay,
    ben,
    window,
    openWindow,
    upload,
    dispose,
    reads: () => [...ben.read.values()],
    wake() {
      isAwake = true;
      wakes.tell();
    },
    /** Everything gets time while the work runs. */
    async during<T>(work: Promise<T>): Promise<T> {
      await clock.pass(1_000);
      return work;
    },
  };
}

test('a message waits until its photo is on one of the group’s computers, and its writer can write on meanwhile', async () => {
  const { clock, window, during, reads, wake, dispose, upload } = await meet();
  await during(window.write('Look'));
  await during(window.write('Are you there?'));
  expect(window.rows()).toMatchObject([{ text: 'Look', files: 'goat.png', status: ASLEEP }]);
  expect(reads()).toEqual(['Are you there?']);

  // its room is left, and opened again in the same window
  await during(window.leave());
  await during(window.comeBack());
  await clock.pass(600_000);
  expect(window.rows()).toMatchObject([{ text: 'Look', status: ASLEEP }]);

  const before = upload.mock.calls.length;
  wake();
  await clock.pass(60_000);
  expect([reads(), window.rows()]).toEqual([['Are you there?', 'Look'], []]);
  expect([upload.mock.calls.length - before, dispose.mock.calls.length]).toEqual([1, 1]);
});

test('a window without its photo never sends the message, and gives the words back', async () => {
  const { clock, window, openWindow, during, reads, wake } = await meet();
  await during(window.write('Look'));
  window.kill();
  const next = await openWindow();
  wake();
  await clock.pass(60_000);
  const [row] = next.rows();
  expect(row).toMatchObject({ text: 'Look', status: GROUP_STORAGE_NOTICES.elsewhere, tone: 'problem' });
  await during(next.room.editPending(row?.id ?? ''));
  expect([next.room.draft.text, next.room.draft.files.files, next.rows(), reads()]).toEqual(['Look', [], [], []]);
  expect(next.said.at(-1)?.text).toBe('No longer waiting on this device: goat.png. Add it again.');
});

test('a writer who takes the message back has the photo as well, and it goes out after the room’s key has changed', async () => {
  const { clock, ben, window, during, reads, wake, dispose } = await meet();
  const edit = () => during(window.room.editPending(window.rows()[0]?.id ?? ''));
  await during(window.write('Look'));
  await edit();
  expect([window.room.draft.text, readyAttachments(window.room.draft.files)]).toEqual(['Look', [photo]]);
  expect(window.room.draft.files.files).toMatchObject([{ waits: 'unreachable' }]);

  await during(window.write('Look'));
  await during(ben.session.rekey({ scheduled: true }));
  wake();
  await clock.pass(60_000);
  expect([reads(), window.rows()]).toEqual([['Look'], []]);
  expect(ben.session.chat.messages()[0]?.attachments).toEqual([photo]);
  expect(dispose).toHaveBeenCalledOnce();
});

test('a message that is given up takes its photo with it', async () => {
  const { window, during, dispose } = await meet();
  await during(window.write('Look'));
  expect(await during(window.room.outbox.discard(window.rows()[0]?.id ?? ''))).toBe(true);
  expect([window.rows(), dispose.mock.calls.length]).toEqual([[], 1]);
});

test('after more than a day the message goes out anew, with its photo', async () => {
  const { clock, window, during, reads, wake } = await meet();
  await during(window.write('Look'));
  await clock.sleep(30 * 3_600_000);
  wake();
  await clock.pass(60_000);
  const [row] = window.rows();
  expect([row?.status, reads()]).toEqual(['Not sent for more than a day. Send it now?', []]);
  await during(window.room.outbox.retry(row?.id ?? ''));
  expect([window.rows(), reads()]).toEqual([[], ['Look']]);
});
