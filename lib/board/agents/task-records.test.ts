import { expect, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createKeptFileStore } from '../../files/kept-files.ts';
import { createBoardsAtSignOut } from '../remove-from-device/boards-at-sign-out.ts';
import { taskRecords } from './task-records.ts';

test('a person who removes their boards leaves nothing there of their files, or of what they gave to agents', async () => {
  const [ann, ben] = ['a'.repeat(64), 'b'.repeat(64)] as const;
  const records = [ann, ben].map((person) => taskRecords(person, 'room'));
  for (const each of records) await each.write(new Map([['task', 'Sow the beans']]));
  const clock = createFakeClock();
  const storage = { estimate: async () => ({ quota: 10 ** 9 }), persisted: async () => true };
  const files = createKeptFileStore({ clock, storage });
  const photos = [ann, ben].map((person) => files.of(person, 'board'));
  for (const each of photos) await each.keep('photo', new Blob(['photo']));
  await createBoardsAtSignOut(clock).remove(ann);
  expect((await Promise.all(photos.map((each) => each.get('photo')))).map((each) => each?.size)).toEqual([
    undefined,
    5,
  ]);
  expect(await Promise.all(records.map((each) => each.get('task')))).toEqual([null, 'Sow the beans']);
});
