/*
 * Follows one profile through the cache over a month of a clock moved by hand. Each reading opens
 * a new cache on the same records, so it sees what was saved and not what the first cache holds in
 * memory.
 */
import { expect, test } from 'vitest';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { signEvent } from '../../../lib/nostr/event.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createMemoryRecords } from './inbox/inbox-fixture.ts';
import { createProfileCache } from './profile-cache.ts';

const DAY_MS = 86_400_000;

test('profiles are there at the next start, fresh for a day and gone after a month', async () => {
  const clock = createFakeClock();
  const records = createMemoryRecords();
  // `at` moves the time of signing by seconds, `length` pads the text to make the event large.
  const profile = (name: string, at = 0, length = 0) => {
    const content = JSON.stringify({ name, about: 'x'.repeat(length) });
    return signEvent({ kind: 0, created_at: nowSeconds(clock) + at, tags: [], content }, new Uint8Array(32).fill(1));
  };
  const open = async () => {
    const cache = createProfileCache(records, clock);
    await cache.opened;
    return cache;
  };
  const { pubkey } = profile('');
  const read = async () =>
    (await open()).read([pubkey]).map(({ event, fresh }) => [JSON.parse(event.content).name, fresh]);

  const cache = await open();
  // Only Ann stays. Older was signed a second before her, and Endless is newer but exceeds 80,000
  // bytes with its padding alone.
  for (const event of [profile('Ann'), profile('Older', -1), profile('Endless', 1, 80_000)]) cache.keep(event);
  // The cache gathers changes for 100 ms before it saves.
  await clock.pass(100);
  expect(await read()).toEqual([['Ann', true]]);
  await clock.pass(DAY_MS);
  expect(await read()).toEqual([['Ann', false]]);
  // With the day before, this makes 30 days.
  await clock.pass(29 * DAY_MS);
  expect(await read()).toEqual([]);

  cache.keep(profile('Anna'));
  await clock.pass(100);
  await cache.clear();
  expect(records.kept.size).toBe(0);
});
