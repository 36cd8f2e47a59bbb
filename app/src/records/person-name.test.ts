/*
 * Follows the names of accounts and guests, and the link between an account and the guest key,
 * through sign-in, sign-out and a return to an earlier version. The functions share a few records
 * in one store, and the order of calls decides whose name stands in the guest's place. Names are
 * asserted through personName, the link through guestBefore.
 */
import { expect, test } from 'vitest';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { createEndingProgram } from '../../../testing/ending-program.ts';
import { guestBefore, participantKey } from './participant-key.ts';
import { leaveName, lendName, noteGuest, personName, savePersonName, takeGuestName } from './person-name.ts';
import { createSharedStore } from './stores.ts';

const ADA = 'a1'.repeat(32);
const EVE = 'e1'.repeat(32);
const ROOM = 'f0'.repeat(32);

/** Where versions up to 0.1.207 keep one name, that of the person at the computer. */
const OLDER = 'quendle.name';

test('a person who goes back to an earlier version has their name there, and returns with the one that they say there', () => {
  const store = createSharedStore(createMemoryStore());
  const names = () => [personName(store, ADA), personName(store, null)];
  savePersonName(store, ADA, 'Ada');
  lendName(store, ADA);
  savePersonName(store, ADA, 'Ada Lovelace');
  lendName(store, ADA);
  expect([store.get(OLDER), ...names()]).toEqual(['Ada Lovelace', 'Ada Lovelace', null]);

  // This differs from the name that Ada lent, so lendName takes it as said by her and saves it to
  // her account.
  store.set(OLDER, 'Countess');
  lendName(store, ADA);
  expect(names()).toEqual(['Countess', null]);
  // she signs out
  lendName(store, null);
  expect(store.get(OLDER)).toBeNull();
});

test('a guest who has said a name in an earlier version keeps it, and the account that was there before keeps its own', () => {
  const store = createSharedStore(createMemoryStore());
  savePersonName(store, ADA, 'Ada');
  lendName(store, ADA);
  store.set(OLDER, 'Gus');
  // The order matters: null ends the loan and leaves Gus to the guest. With Ada first, Gus would
  // become her name.
  for (const account of [null, ADA]) lendName(store, account);
  expect([personName(store, ADA), personName(store, null)]).toEqual(['Ada', 'Gus']);
});

test('what a guest has said is no longer that of the next account, once the guest has signed in', () => {
  const store = createSharedStore(createMemoryStore());
  const guest = publicKeyOf(participantKey(store, null, 0));
  savePersonName(store, null, 'Ada');
  takeGuestName(store, ADA);
  // Eve gets null because the guest's name is taken by Ada, and the guest because nobody was there
  // before under another key.
  expect([ADA, EVE, guest].map((person) => guestBefore(store, ROOM, person))).toEqual([guest, null, null]);
  // another person is the guest from now on
  savePersonName(store, null, 'Gus');
  // A new guest name frees the taken mark, while the guest key stays the same.
  expect(guestBefore(store, ROOM, EVE)).toBe(guest);
});

test.each([0, 1, 2, 3])(
  'an account stays the guest who it was when the program ends after %i writes of its sign-out',
  (writes) => {
    for (const hasName of [true, false]) {
      const device = createMemoryStore();
      const store = createSharedStore(device);
      const guest = publicKeyOf(participantKey(store, null, 0));
      if (hasName) savePersonName(store, ADA, 'Ada');
      const ending = createEndingProgram(device);
      ending.endsAfter(writes);
      try {
        leaveName(createSharedStore(ending.storage), ADA);
      } catch (error) {
        expect(error).toEqual(new Error('The program has ended.'));
      }
      // The sign-out marks the guest as taken by Ada before it notes that she has left. The other
      // way round, an end in between would cut her off from her guest key.
      expect(guestBefore(store, ROOM, ADA)).toBe(guest);
      // she signs out once more
      leaveName(store, ADA);
      // The mark is lifted only for an account that has left, which the second sign-out makes sure
      // of.
      noteGuest(store);
      expect(guestBefore(store, ROOM, ADA)).toBeNull();
    }
  },
);
