/*
 * Tests how a persona's objects lie in rows of their own, against a real database that is changed
 * behind the coordinator's back. Each test starts from `setUp`, makes changes through `transact`,
 * and looks at the rows through a second connection. They cover which rows a change writes, an
 * aborted transaction, damaged rows, and the move from version 1 of the database. Coordinators
 * started afresh show what can be read back from the disk.
 */
import { deleteDB, type IDBPDatabase, openDB } from 'idb';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fromUtf8, toHex, utf8 } from '../../crypto/bytes.ts';
import { ANN, enrolledPersona } from './custody-fixture.ts';
import { openAt, recordPlace, sealAt } from './sealing.ts';
import type { PersonaCoordinator } from './types.ts';

/**
 * A vault id must be hex, so the list's name is encoded. The groups' ids have the 64 digits of a
 * session id.
 */
const [LIST, GROUP, OTHER] = [toHex(utf8('a list')), 'c'.repeat(64), 'd'.repeat(64)];
const always = () => true;

/** Ann has a list and two groups. */
async function setUp() {
  // A name of its own keeps the tests from sharing rows.
  const name = `rows-${crypto.randomUUID()}`;
  const { start, witness, enrolment } = await enrolledPersona(name);
  witness.enrol(enrolment);
  const ann = start().coordinator;
  await change(ann, { list: 'old', groups: { [GROUP]: 1n, [OTHER]: 1n } });
  // A second change, so the list has been replaced once before a test begins.
  await change(ann, { list: 'new' });
  // Given no version, this opens the database at the one it has.
  const database = await openDB(name);
  onTestFinished(() => database.close());
  return { name, start, ann, database };
}

type Change = { readonly list?: string; readonly groups?: Readonly<Record<string, bigint>> };

const change = (ann: PersonaCoordinator, { list, groups = {} }: Change) =>
  ann.transact(
    ANN,
    async (turn) => {
      if (list) await turn.putVault(LIST, utf8(list));
      for (const [id, generation] of Object.entries(groups)) await turn.putSession(id, generation, utf8('a group'));
    },
    always,
  );

const listOf = (ann: PersonaCoordinator) =>
  ann.transact(ANN, async (turn) => fromUtf8((await turn.readVault(LIST)) ?? utf8('')), always);

test('a change to one group writes that group alone, and nothing is left of what it was before', async () => {
  const { ann, database } = await setUp();
  const before = await database.getAllKeys('objects');
  // The list and two groups. The first text of the list, 'old', has no row any more.
  expect(before).toHaveLength(3);
  // The spy still calls the real `put`, so the write takes place and is counted.
  const put = vi.spyOn(IDBObjectStore.prototype, 'put');
  onTestFinished(() => put.mockRestore());
  expect(await change(ann, { groups: { [GROUP]: 2n } })).toMatchObject({ state: 'active' });
  // `contexts` holds the `this` of each call, here the store, which tells object writes from those
  // to other stores.
  expect(put.mock.contexts.filter((store) => (store as IDBObjectStore).name === 'objects')).toHaveLength(1);
  // Keys are arrays, which `includes` would compare by identity, so they are compared as text.
  const after = (await database.getAllKeys('objects')).map(String);
  // Three rows as before, two with the same key: the changed group got a new row and its former
  // one is gone.
  expect([after.length, before.filter((key) => after.includes(String(key))).length]).toEqual([3, 2]);

  await ann.clear(ANN, always);
  expect(await database.count('objects')).toBe(0);
});

test('a change that the disk does not take leaves everything as it was', async () => {
  const { start, ann, database } = await setUp();
  const before = await database.getAllKeys('objects');
  const { put } = IDBObjectStore.prototype;
  // A `function`, not an arrow, because it needs the store as `this`.
  const full = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (this: IDBObjectStore, ...given) {
    const request = put.apply(this, given);
    // Aborts after the put itself has succeeded. The change must therefore go by the end of the
    // transaction and not by the single request.
    if (this.name === 'objects') request.addEventListener('success', () => this.transaction.abort());
    return request;
  });
  await expect(change(ann, { list: 'newer' })).rejects.toThrow();
  // Restored first, so that the reads below can write again if they need to.
  full.mockRestore();
  expect(await database.getAllKeys('objects')).toEqual(before);
  // Read through a new coordinator, so the value isn't just what the failed one remembers.
  expect(await listOf(start().coordinator)).toMatchObject({ state: 'active', value: 'new' });
});

test('an object that is lost, damaged or another one counts as a damaged record', async () => {
  type Damage = (database: IDBPDatabase, rows: readonly IDBValidKey[]) => Promise<unknown>;
  // Each entry spoils one row in its own way; the first key found is the one to suffer.
  const damages: Record<string, Damage> = {
    lost: (database, [row]) => database.delete('objects', row as IDBValidKey),
    // Drops the first byte, so the sealed bytes are no longer those that were written.
    cut: async (database, [row]) =>
      database.put('objects', (await database.get('objects', row as IDBValidKey)).subarray(1), row),
    // 9,000,000 bytes are more than the 8 MiB, or 8,388,608 bytes, that a sealed object may have.
    long: (database, [row]) => database.put('objects', new Uint8Array(9_000_000), row),
    'no bytes': (database, [row]) => database.put('objects', { sealed: 'text' }, row),
    // The bytes are whole but belong to another object, so a check of their form alone would not
    // notice.
    exchanged: async (database, [row, other]) =>
      database.put('objects', await database.get('objects', other as IDBValidKey), row),
    'the record itself': async (database) => {
      const [row] = await database.getAllKeys('personas');
      const kept = await database.get('personas', row as IDBValidKey);
      await database.put('personas', { ...kept, sealed: kept.sealed.subarray(1) }, row);
    },
  };
  const lost = expect.objectContaining({ state: 'fenced', reason: 'seal-lost' });
  for (const [what, damage] of Object.entries(damages)) {
    // A new database for each kind, since the first damage leaves its persona fenced.
    const { start, database } = await setUp();
    await damage(database, await database.getAllKeys('objects'));
    const { coordinator } = start();
    expect(await coordinator.status(ANN), what).toEqual(lost);
    // Clearing reports the same fence, and yet takes the record and objects away, as the next line
    // shows.
    expect(await coordinator.clear(ANN, always), what).toEqual(lost);
    expect([await database.count('personas'), await database.count('objects')], what).toEqual([0, 0]);
  }
});

test('a record from before objects had rows is read, and its next change gives them theirs', async () => {
  const { name, start, database } = await setUp();
  // This connection would otherwise hold up the deletion in `writeAsBefore`.
  database.close();
  let isAway = false;
  const { coordinator: cutOff } = start((deliver) => (isAway ? { status: 503, body: new Uint8Array() } : deliver()));
  const staged = cutOff.transact(
    ANN,
    async (turn) => {
      await turn.putVault(LIST, utf8('newer'));
      // Set inside the turn, so what comes before still reaches the witness. The delivery
      // afterwards gets a 503, which leaves the change staged and the result 'pending'.
      isAway = true;
    },
    always,
  );
  expect(await staged).toMatchObject({ state: 'pending' });
  await writeAsBefore(name);

  // Finishes the staged change from the old form of the record, which writes it anew with rows for
  // its objects.
  expect(await listOf(start().coordinator)).toMatchObject({ state: 'active', value: 'newer' });
  const newer = await openDB(name);
  onTestFinished(() => newer.close());
  // One row each for the list and two groups, though the old record held the objects twice.
  expect(await newer.count('objects')).toBe(3);
  // Once more, now from the rows.
  expect(await listOf(start().coordinator)).toMatchObject({ state: 'active', value: 'newer' });
});

/** Makes the database one of version 1: its records held all objects as hex, and those that were staged once more. */
async function writeAsBefore(name: string): Promise<void> {
  const newer = await openDB(name);
  const [row = ''] = await newer.getAllKeys('personas');
  const [names, keys, marker] = [
    await newer.get('keys', 'names'),
    await newer.get('keys', row),
    await newer.get('markers', row),
  ];
  const { revision, sealed } = await newer.get('personas', row);
  const place = recordPlace(ANN, revision);
  const record = JSON.parse(fromUtf8(await openAt(place, sealed, keys.outer)));
  // Both sets must be there, so the caller needs a change that is still pending.
  for (const { vault, sessions } of [record.active, record.staged]) {
    for (const object of [...vault, ...sessions]) {
      // In the record's text an object has the name of its row in place of its bytes. This puts
      // the bytes back as hex.
      object.sealed = toHex(await newer.get('objects', [row as string, object.sealed.row]));
    }
  }
  newer.close();
  await deleteDB(name);

  // With version 1 on the disk, the next start runs the upgrade with `before` at 1, which adds the
  // 'objects' store and leaves the others alone.
  const older = await openDB(name, 1, {
    upgrade(fresh) {
      fresh.createObjectStore('keys');
      fresh.createObjectStore('personas').createIndex('revision', 'revision');
      fresh.createObjectStore('markers');
    },
  });
  await older.put('keys', names, 'names');
  await older.put('keys', keys, row);
  await older.put('markers', marker, row);
  // The revision is kept, because the place that the record is sealed for depends on it.
  await older.put('personas', { revision, sealed: await sealAt(place, utf8(JSON.stringify(record)), keys.outer) }, row);
  older.close();
}
