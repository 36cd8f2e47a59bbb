import { expect, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createBoardsAtSignOut } from '../remove-from-device/boards-at-sign-out.ts';
import { taskRecords } from './task-records.ts';

test('a person who removes their boards leaves nothing there that they gave to agents', async () => {
  const [ann, ben] = ['a'.repeat(64), 'b'.repeat(64)] as const;
  const records = [ann, ben].map((person) => taskRecords(person, 'room'));
  for (const each of records) await each.write(new Map([['task', 'Sow the beans']]));
  await createBoardsAtSignOut(createFakeClock()).remove(ann);
  expect(await Promise.all(records.map((each) => each.get('task')))).toEqual([null, 'Sow the beans']);
});
