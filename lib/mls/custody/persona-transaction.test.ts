/*
 * Drives working copies of a persona's objects over a real store. Changes queue up in a turn,
 * finishing it waits for them and yields the resulting set, and disposing wipes what was read. The
 * helper hands each set to the next turn in memory, so its pieces build on one another.
 */
import { expect, test } from 'vitest';
import { fromUtf8, toHex, utf8 } from '../../crypto/bytes.ts';
import { ANN, createLock } from './custody-fixture.ts';
import { NO_OBJECTS, type SealedObjectSet } from './persona-record.ts';
import { createPersonaStore } from './persona-store.ts';
import { isSameSet, openWorkingCopy, type WorkingCopy } from './persona-transaction.ts';
import type { PersonaTransaction } from './types.ts';

const [A, B] = ['a', 'b'].map((name) => toHex(utf8(name))) as [string, string];
const failsWith = (code: string) => expect.objectContaining({ code });

/** Runs each piece of work on what the one before has left. */
async function inTurn(...pieces: ((turn: PersonaTransaction, copy: WorkingCopy) => unknown)[]) {
  const store = createPersonaStore(createLock(), `turns-${crypto.randomUUID()}`);
  return store.withPersona(ANN, async (handle) => {
    const { record } = await handle.create();
    // The empty set comes first in what is returned, which is why the first test skips one entry.
    const sets: SealedObjectSet[] = [NO_OBJECTS];
    for (const work of pieces) {
      const copy = openWorkingCopy(handle, record.installation, sets.at(-1) as SealedObjectSet);
      await work(copy.turn, copy);
      sets.push(await copy.finish());
      await copy.dispose();
    }
    return sets;
  });
}

test('objects are changed in the order in which that was asked, and stay as they are when nothing is new', async () => {
  const [, first, same, last] = await inTurn(
    (turn) => {
      void turn.putVault(A, utf8('one'));
      void turn.putVault(B, utf8('two'));
      void turn.putSession(ANN, 5n, utf8('group'));
    },
    (turn) => turn.putVault(A, utf8('one')),
    async (turn) => {
      const plain = utf8('three');
      const putting = turn.putVault(A, plain);
      // `putVault` has copied the bytes before it returns its promise, so this can't reach what is
      // sealed later.
      plain.fill(0); // the caller's own again
      await putting;
      expect(fromUtf8((await turn.readVault(A)) ?? utf8(''))).toBe('three');
      await turn.dropSession(ANN);
      expect(await turn.readSession(ANN)).toBeNull();
    },
  );
  if (!first || !same || !last) throw new Error('A turn is missing.');
  // Sets compare by the identity of their objects: putting 'one' again kept the old object, so
  // nothing counts as new.
  expect([isSameSet(first, same), isSameSet(same, last)]).toEqual([true, false]);
  // A put moves the object to the end: [A, B] became [B, A].
  expect(last.vault.map(({ id }) => id)).toEqual([B, A]);
});

test('a failure ends the turn: a session never goes back', async () => {
  const store = createPersonaStore(createLock(), 'failing-turn');
  await store.withPersona(ANN, async (handle) => {
    const { record } = await handle.create();
    const copy = openWorkingCopy(handle, record.installation, NO_OBJECTS);
    await copy.turn.putSession(ANN, 5n, utf8('new'));
    // 5 is no step forward. 6 would be, but its work never runs: the queue hands on the failure of
    // 5.
    for (const generation of [5n, 6n]) {
      await expect(copy.turn.putSession(ANN, generation, utf8('old'))).rejects.toEqual(failsWith('invalid'));
    }
    await expect(copy.finish()).rejects.toEqual(failsWith('invalid'));
    await expect(copy.turn.readVault(A)).rejects.toEqual(failsWith('closed'));
    await copy.dispose();
  });
});

test('the bytes that a turn has read are wiped when it ends', async () => {
  let read: Uint8Array | null = null;
  await inTurn(async (turn) => {
    await turn.putVault(A, utf8('secret'));
    read = await turn.readVault(A);
    expect(read).toEqual(utf8('secret'));
  });
  // `read` is the very array that was handed out, so its six bytes are zero after `dispose`.
  expect(read).toEqual(new Uint8Array(6));
});
