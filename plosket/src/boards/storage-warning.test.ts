/*
 * Takes one stored answer through a sequence of browsers and environments and checks the warning
 * after each. The steps build on each other, because every ask or dismissal changes the same row,
 * so their order matters.
 */
import { expect, test } from 'vitest';
import { openPlosketDatabase } from '../../../lib/board/store/open-database.ts';
import { expectWarning } from '../../../testing/expect-warning.ts';
import {
  askForLastingStorage,
  dismissStorageWarning,
  readStorageAnswer,
  type StorageEnvironment,
  storageWarning,
} from './storage-warning.ts';

const tab: StorageEnvironment = { iosTab: false, installable: false, isInstalled: false };

test('a person whose browser may delete their boards is warned, until they have seen it', async () => {
  expectWarning('the browser was not asked to keep them');
  const database = await openPlosketDatabase();
  const warning = async (environment = tab) => storageWarning(await readStorageAnswer(database), environment);
  // Nothing has been asked yet, and an ordinary tab is warned only after an ask that failed to
  // secure storage.
  expect(await warning()).toBeNull();
  // there the browser clears them whatever it has said
  expect(await warning({ ...tab, iosTab: true })).toContain('Add Plosket to your Home Screen');

  const refusing = { persist: () => Promise.reject(new Error('not now')) };
  // All three end as asked but not persisted: one has no persist, one rejects, and in the last the
  // false from persisted overrides the true from persist.
  for (const browser of [{}, refusing, { persist: async () => true, persisted: async () => false }]) {
    await askForLastingStorage(database, browser, 1);
    expect(await warning()).toMatch(/low on space\. A board/);
  }
  expect(await warning({ ...tab, installable: true })).toContain('less likely to be cleared once installed');
  await askForLastingStorage(database, { persist: async () => true }, 2);
  expect(await warning()).toBeNull();

  await dismissStorageWarning(database, 3);
  // This ask stores persisted as false again, yet the dismissal survives it and outranks even
  // iosTab.
  await askForLastingStorage(database, {}, 4);
  expect(await warning({ ...tab, iosTab: true, installable: true })).toBeNull();
});
