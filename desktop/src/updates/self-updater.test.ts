/*
 * Records when `tidyUp` finishes and when `find` is called, with a `tidyUp` that stays open until
 * the test resolves it by hand.
 */
import { expect, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createSelfUpdater } from './self-updater.ts';

test('the program looks for an update only once the copies of earlier ones are gone, however slow the disk is', async () => {
  const clock = createFakeClock();
  // The promise's executor runs at once, so `tidy` is the real resolver before the updater starts.
  let tidy = () => {};
  const tidied = new Promise<void>((resolve) => {
    tidy = resolve;
  });
  const done: string[] = [];
  const updater = createSelfUpdater({
    clock,
    notify() {},
    log() {},
    relaunch: async () => true,
    source: {
      checkEveryMs: 600_000,
      tidyUp: () => tidied.then(() => done.push('tidied')),
      async find() {
        done.push('looked');
        return null;
      },
      fetch: () => Promise.reject(new Error('There is nothing to fetch.')),
      stands: async () => false,
      remove: async () => {},
      next: async () => undefined,
    },
  });
  updater.start();
  // A minute is longer than the 30 seconds before the first check.
  await clock.pass(60_000);
  expect(done).toEqual([]);
  tidy();
  await expect.poll(() => done).toEqual(['tidied', 'looked']);
});
