import { expect, test, vi } from 'vitest';
import type { LockIfFree } from '../../../../lib/flow/lock.ts';
import { createLargeRecordStore, type LargeRecordStore } from '../../../../lib/storage/large-records.ts';
import { expectWarning } from '../../../../testing/expect-warning.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import { forgetCollections, roomCollection } from '../../records/room-collections.ts';
import { createRecordingDisk } from './recording-on-disk.ts';

const [CHOIR, ANN] = ['a'.repeat(64), 'b'.repeat(64)] as const;
const CALL = { roomId: CHOIR, participant: ANN, name: 'call.webm', type: 'audio/webm' };
let devices = 0;

/** A device on which programs start and are killed. */
function device(change: (large: LargeRecordStore) => Pick<LargeRecordStore, 'of'> = (large) => large) {
  const records = personInMemory();
  const large = createLargeRecordStore(`recordings ${devices++}`);
  const pieces = async () => (await roomCollection(large, 'recording', CHOIR, ANN).all()).size;
  let held = new Set<string>();
  const start = () => {
    const locks = held;
    const lockIfFree: LockIfFree = async (name, work) => {
      if (locks.has(name)) return null;
      locks.add(name);
      return work().finally(() => locks.delete(name));
    };
    return createRecordingDisk({ records, largeRecords: change(large), lockIfFree });
  };
  return {
    records,
    large,
    start,
    pieces,
    kill() {
      held = new Set();
    },
  };
}

test('what was recorded before the program was killed is there at the next start, in one window', async () => {
  const { records, start, kill, pieces } = device();
  const copy = start().begin(CALL, () => {});
  expect(records.keys()).toEqual([]);
  for (const words of ['one ', 'two ', 'three']) copy.add(new Blob([words]));
  expect(copy.isWhole).toBe(false);
  await expect.poll(() => copy.isWhole).toBe(true);
  expect(await pieces()).toBe(3);
  expect(await start().findLeft()).toBeNull();

  kill();
  const left = await start().findLeft();
  const file = await left?.read();
  expect([left?.roomId, file?.name, file?.type, await file?.text()]).toEqual([
    CHOIR,
    'call.webm',
    'audio/webm',
    'one two three',
  ]);
  expect(left?.copy.isWhole).toBe(true);
  expect(await start().findLeft()).toBeNull();
  left?.copy.remove();
  await expect.poll(() => records.keys()).toEqual([]);
  expect(await pieces()).toBe(0);
});

test('a member who begins the next recording loses only the copy of the one before', async () => {
  const { records, start, pieces } = device();
  const disk = start();
  const [before, next] = [disk.begin(CALL, () => {}), disk.begin(CALL, () => {})];
  for (const copy of [before, next]) copy.add(new Blob(['words']));
  await expect.poll(pieces).toBe(2);
  before.remove();
  await expect.poll(() => records.keys()).toHaveLength(1);
  expect(await pieces()).toBe(1);
});

test('a full disk ends the copy once, and gets its space back', async () => {
  expectWarning('A recording is no longer kept on the disk');
  let space = 2;
  const { records, start, pieces } = device((large) => ({
    of(...which) {
      const all = large.of(...which);
      const write: typeof all.write = async (changes) => {
        if ([...changes.values()].some((text) => text !== null) && space-- <= 0)
          throw new DOMException('Full', 'QuotaExceededError');
        await all.write(changes);
      };
      return { ...all, write };
    },
  }));
  const onFull = vi.fn();
  const copy = start().begin(CALL, onFull);
  for (const words of ['one', 'two', 'three', 'four']) copy.add(new Blob([words]));
  await expect.poll(() => onFull).toHaveBeenCalledOnce();
  await expect.poll(() => records.keys()).toEqual([]);
  expect([await pieces(), onFull.mock.calls.length, copy.isWhole]).toEqual([0, 1, false]);
});

test('the pieces go with their room', async () => {
  const { large, start, pieces } = device();
  start()
    .begin(CALL, () => {})
    .add(new Blob(['words']));
  await expect.poll(pieces).toBe(1);
  await forgetCollections(large, CHOIR, ANN);
  expect(await pieces()).toBe(0);
});
