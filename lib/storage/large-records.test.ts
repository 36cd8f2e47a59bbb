/*
 * Writes through the store, then opens the same IndexedDB database directly to see or alter what
 * lies there. Tests use database names of their own, so records and keys of one do not reach
 * another. Together they cover separation by account and kind, forgetting, damaged records and
 * erasure.
 */
import { deleteDB, openDB } from 'idb';
import { expect, test } from 'vitest';
import { expectWarning } from '../../testing/expect-warning.ts';
import { createLargeRecordStore, LARGE_RECORDS_DATABASE } from './large-records.ts';

const ANN = '1'.repeat(64);
const BEN = '2'.repeat(64);

test('keeps texts by account and kind, and neither names nor texts can be read in the database', async () => {
  const store = createLargeRecordStore('kept');
  const messages = store.of(ANN, 'messages');
  await messages.write(
    new Map([
      ['first', 'Are you there?'],
      ['second', 'Yes'],
    ]),
  );
  await store.of(BEN, 'messages').write(new Map([['first', 'Of somebody else']]));
  // Ben's id is the name of a record here, so it too must be missing from the raw keys below.
  await store.of(ANN, 'people').write(new Map([[BEN, '{}']]));

  // A second store has no keys in memory and must find those that the first one kept in the
  // database.
  const again = createLargeRecordStore('kept').of(ANN, 'messages');
  expect(await again.get('first')).toBe('Are you there?');
  expect(await again.get('third')).toBeNull();
  expect(await again.all()).toEqual(
    new Map([
      ['first', 'Are you there?'],
      ['second', 'Yes'],
    ]),
  );
  await again.write(
    new Map([
      ['first', null],
      ['second', 'No'],
    ]),
  );
  expect(await messages.all()).toEqual(new Map([['second', 'No']]));

  const database = await openDB('kept');
  const lying = JSON.stringify([await database.getAllKeys('records'), await database.getAll('records')]);
  database.close();
  for (const told of [ANN, BEN, 'messages', 'No']) expect(lying).not.toContain(told);

  await store.forgetAccount(ANN);
  expect([...(await messages.all()), ...(await store.of(ANN, 'people').all())]).toEqual([]);
  expect(await store.of(BEN, 'messages').get('first')).toBe('Of somebody else');
});

test('forgetting an account removes its own databases, too', async () => {
  const store = createLargeRecordStore('own');
  const [anns, bens] = [await store.databaseName(ANN, 'index'), await store.databaseName(BEN, 'index')];
  expect([await store.databaseName(ANN, 'index'), bens === anns, anns.includes(ANN)]).toEqual([anns, false, false]);
  // Opening creates the database. It is closed at once, because a deletion waits for open
  // connections.
  for (const name of [anns, bens]) (await openDB(name)).close();
  // The store keeps no list of these databases; it finds them by the ending of their names, which
  // is derived from the account.
  await store.forgetAccount(ANN);
  const names = (await indexedDB.databases()).map(({ name }) => name);
  expect([names.includes(anns), names.includes(bens)]).toEqual([false, true]);
});

test('a record that was damaged or moved does not open, and the others do', async () => {
  expectWarning('was left out');
  const records = createLargeRecordStore('damaged').of(ANN, 'messages');
  await records.write(
    new Map([
      ['a', 'A'],
      ['b', 'B'],
      ['c', 'C'],
    ]),
  );
  const database = await openDB('damaged');
  const [one, two] = await database.getAllKeys('records');
  // Overwrites the second record with the first. Sealed bytes are bound to their key, so the copy
  // does not open, while the original still does.
  await database.put('records', await database.get('records', one as IDBValidKey), two);
  database.close();
  expect((await records.all()).size).toBe(2);
  // Stored keys are sorted by their derived names, which depend on a random key, so it is open
  // which of the three is hit. Hence the test counts rejections. A single `get` rejects where
  // `all` leaves the record out with a warning.
  const answers = await Promise.allSettled(['a', 'b', 'c'].map((name) => records.get(name)));
  expect(answers.filter(({ status }) => status === 'rejected')).toHaveLength(1);
});

test('after this browser was told to forget, nothing can be written in it', async () => {
  const records = createLargeRecordStore().of(ANN, 'messages');
  await records.write(new Map([['a', 'A']]));
  await deleteDB(LARGE_RECORDS_DATABASE);
  await expect(records.write(new Map([['a', 'A']]))).rejects.toThrow('was erased');
  // The rejected write must not have created the database again either.
  expect((await indexedDB.databases()).map(({ name }) => name)).not.toContain(LARGE_RECORDS_DATABASE);
});
