/*
 * Runs the journal over an in-memory store and checks both the texts it gives back and the records
 * it leaves there. Reopening a journal on the same store drops what the first one remembered, so
 * the result must come from the stored root and its chain. Damage is done straight in the store,
 * between one opening and the next.
 */
import { expect, test } from 'vitest';
import { createJournal, shouldCompact } from './journal.ts';
import type { KeyValueStore } from './key-value-store.ts';
import { createMemoryStore } from './memory-store.ts';

const ROOT = 'quendle.tasks.v1';
const open = (store: KeyValueStore, limits = {}) => createJournal(ROOT, store, limits);
const segments = (store: KeyValueStore) => store.keys().filter((key) => store.get(key)?.includes('"previous"'));

test('what was added comes back in its order, and a new base clears it away', async () => {
  const store = createMemoryStore();
  const journal = open(store);
  expect(await journal.load()).toBeNull();
  await journal.save('base');
  // Nobody waits between the three additions, so their order rests on the journal's queue. The
  // repeated "one" gets a record of its own, because its `previous` differs and so does its hash.
  await Promise.all(['one', 'two', 'one'].map((text) => journal.appendIncremental(text)));
  expect(await open(store).loadIncremental()).toEqual({ base: 'base', deltas: ['one', 'two', 'one'] });
  await expect(journal.load()).rejects.toThrow('use loadIncremental()');

  await journal.save('');
  expect(await open(store).load()).toBe('');
  // The root and the record of the empty base remain; the old base and three segments are gone.
  expect(store.keys()).toHaveLength(2);
});

test.each(['an older text', '{"v":1,"tasks":[]}', ''])(
  'the plain text "%s" is a base, also after an addition',
  async (text) => {
    const store = createMemoryStore([[ROOT, text]]);
    // An empty root reads as null, but an addition then fixes the base as an empty text.
    expect(await open(store).load()).toBe(text || null);
    await open(store).appendIncremental('more');
    expect(await open(store).loadIncremental()).toEqual({ base: text, deltas: ['more'] });
  },
);

test('a damaged, missing or foreign record is noticed, and a new base replaces the journal', async () => {
  const store = createMemoryStore();
  const journal = open(store);
  await journal.save('base');
  await journal.appendIncremental('one');
  const [key = ''] = segments(store);
  const text = store.get(key) ?? '';
  const problem = (change: () => void) => {
    change();
    return expect(open(store).loadIncremental()).rejects;
  };
  await problem(() => store.set(key, text.replace('one', 'two'))).toThrow('failed SHA-256 verification');
  await problem(() => store.remove(key)).toThrow('A referenced journal record is missing');
  // The chain is broken here, yet saving works: a failed reading merely yields fewer old records
  // to remove.
  await open(store).save('new');
  expect(await open(store).load()).toBe('new');
  await problem(() => store.set(ROOT, '{"v":2,"base":null}')).toThrow('Invalid journal v2 head');
  await problem(() => store.set(ROOT, '{"v":3}')).toThrow('Unsupported journal root version');
  // it may be whole for a later version of the program
  await expect(open(store).save('new')).rejects.toThrow('Unsupported journal root version');
});

test('it takes no more than its limits, and a failed addition leaves it as it was', async () => {
  const store = createMemoryStore();
  const journal = open(store, { maxDepth: 2, maxBytes: 1000 });
  await journal.save('base');
  // The 400 letters take 800 bytes, and the segment around them 219 more. With the 4 of the base
  // that makes 1023; counted in characters it would fit.
  await expect(journal.appendIncremental('é'.repeat(400))).rejects.toThrow('Journal exceeds its size limit');
  await journal.appendIncremental('one');
  await journal.appendIncremental('two');
  await expect(journal.appendIncremental('three')).rejects.toThrow('Journal exceeds its depth limit');
  expect((await open(store).loadIncremental()).deltas).toEqual(['one', 'two']);
});

// Additions must reach the larger of a fixed minimum and the base's own size, in bytes or in
// number.
test.each([
  [{ deltaBytes: 1_048_575, deltaMutations: 255 }, false],
  [{ deltaBytes: 1_048_576 }, true],
  [{ baseBytes: 2_000_000, deltaBytes: 1_999_999 }, false],
  [{ deltaMutations: 256 }, true],
  [{ baseRecordCount: 300, deltaMutations: 299 }, false],
])('%o is worth a new base: %s', (statistics, isDue) => {
  expect(shouldCompact({ baseBytes: 0, deltaBytes: 0, baseRecordCount: 0, deltaMutations: 0, ...statistics })).toBe(
    isDue,
  );
});
