/*
 * Checks what `leftOfGroups` answers for an untouched browser, an open link, keys that remain and
 * a storage that fails. Locks and storage are the test's own, and the answers are told apart by a
 * part of their text.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { ANN, createLock } from '../../../../lib/mls/custody/custody-fixture.ts';
import { createPersonaStore } from '../../../../lib/mls/custody/persona-store.ts';
import { leftOfGroups } from './forget-guard.ts';
import { createLockIfFree } from './link-fixture.ts';
import { GRANT_LINK_OWNER, ROOM_LINK_OWNER, roomLinkDatabaseName } from './link-store.ts';

afterEach(() => vi.restoreAllMocks());

test('a person who forgets this browser hears of keys that are still here, and of a link that is open', async () => {
  const [lock, lockIfFree] = [createLock(), createLockIfFree()];
  const left = () => leftOfGroups(lock, lockIfFree);
  await roomLinkDatabaseName(ANN, lock);
  expect(await left()).toBeNull();
  // `left` runs inside the lock it asks about, so its own try for that owner finds the lock taken.
  for (const owner of [ROOM_LINK_OWNER, GRANT_LINK_OWNER]) {
    expect(await lockIfFree(owner, left)).toContain('Close that connection');
  }
  await createPersonaStore(lock).withPersona(ANN, (handle) => handle.create());
  expect(await left()).toContain('Clear MLS keys');
});

test('keys that cannot be looked at do not hold the browser for ever', async () => {
  // The look at the keys now fails, and a failure counts as keys left.
  vi.spyOn(indexedDB, 'open').mockImplementation(() => {
    throw new DOMException('The disk is broken.', 'UnknownError');
  });
  expect(await leftOfGroups(createLock(), createLockIfFree())).toContain('Clear MLS keys');
});
