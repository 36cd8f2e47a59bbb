/*
 * Checks that forgetting copies over the limit costs the overfull day and spares the days with few
 * copies.
 */
import { expect, test } from 'vitest';
import { createMemoryRecords } from './inbox-fixture.ts';
import { createKeptCopies } from './kept-copies.ts';

const DAY = 86_400;
const NOW = 1_000 * DAY;

test('a sender who fills a day with letters makes the device forget that day alone', async () => {
  const kept = createKeptCopies({
    account: 'a'.repeat(64),
    records: createMemoryRecords(),
    now: () => NOW,
    isContact: () => false,
    isBlocked: () => false,
    onSaved() {},
  });
  const friendly = [0, 1, 20].map((days) => ({ id: `friend ${days}`, created_at: NOW - days * DAY }));
  // These would just fit by themselves. Days are summed from the shortest, so 1 + 1 + 1 + 262,144
  // passes the limit at this day.
  const letters = Array.from({ length: 262_144 }, (_, index) => ({ id: `${index}`, created_at: NOW - 2 * DAY }));
  for (const copy of [...friendly, ...letters]) kept.mark(copy);
  await kept.save();
  expect(friendly.map(kept.has)).toEqual([true, true, true]);
  expect(letters.some(kept.has)).toBe(false);
});
