/*
 * Walks the coordinator through its states one at a time: active, pending and fenced. Most tests
 * take a fresh database, witness and first window from setUp, then cut the line, put back an old
 * copy or damage the keys. A change counts as active only when the witness has confirmed it, so
 * the number of requests that reach the witness is checked along with the results. The last tests
 * cover clearing the keys and what must happen before another installation may follow.
 */
import { openDB } from 'idb';
import { expect, test } from 'vitest';
import { fromUtf8, toHex, utf8 } from '../../crypto/bytes.ts';
import { ANN, copyDatabase, enrolledPersona } from './custody-fixture.ts';
import { InvalidVaultError, type PersonaCoordinator, PersonaStorageError } from './types.ts';

const BEN = 'b'.repeat(64);
const ID = toHex(utf8('a list'));
const always = () => true;
/**
 * Compared whole, so "refused" matters: it is false when no answer came, and true when the witness
 * answered but didn't know the person.
 */
const UNCONFIRMED = { state: 'pending', reason: 'witness-unavailable', refused: false };
const NOT_ENROLLED = { state: 'pending', reason: 'not-enrolled', refused: false };
/**
 * Other fields of a fenced state, such as its subject, are left out of the comparison.
 */
const fencedFor = (reason: string, retiring = false) => expect.objectContaining({ state: 'fenced', reason, retiring });

/** `line.isDown` cuts every window off from the witness. `line.asked` counts what reached it. */
async function setUp({ isEnrolled = true } = {}) {
  const name = `coordinator-${crypto.randomUUID()}`;
  const { start, witness, enrolment } = await enrolledPersona(name);
  if (isEnrolled) witness.enrol(enrolment);
  const line = { isDown: false, asked: 0 };
  // All windows share one database, one witness and one line, so cutting the line cuts all of
  // them. A request that meets the 503 is not counted.
  const openWindow = () =>
    start((deliver) => {
      if (line.isDown) return { status: 503, body: new Uint8Array() };
      line.asked++;
      return deliver();
    }).coordinator;
  return { name, witness, enrolment, line, openWindow, ann: openWindow() };
}

const put = (ann: PersonaCoordinator, text: string) =>
  ann.transact(ANN, (turn) => turn.putVault(ID, utf8(text)), always);
const read = (ann: PersonaCoordinator) =>
  ann.readConfirmed(ANN, async (view) => fromUtf8((await view.readVault(ID)) ?? utf8('nothing')), always);

test('a change can be read without the witness, until the next change', async () => {
  const { ann, openWindow, line } = await setUp();
  expect(await read(ann)).toEqual(UNCONFIRMED);
  expect(await put(ann, 'one')).toMatchObject({ state: 'active' });
  // One request looks how things stand, and the second has the change confirmed. Writing the same
  // text again needs just the first, which makes three.
  expect(line.asked).toBe(2);
  await put(ann, 'one');
  expect(line.asked).toBe(3); // nothing was new
  line.isDown = true;
  expect(await read(ann)).toMatchObject({ state: 'active', value: 'one' });

  line.isDown = false;
  // The change of another window ends what this one had confirmed. It has to ask the witness again
  // before it may read "two".
  await put(openWindow(), 'two');
  expect(await read(ann)).toEqual(UNCONFIRMED);
  await ann.status(ANN);
  expect(await read(ann)).toMatchObject({ state: 'active', value: 'two' });
  // Forgetting the confirmation is enough to stop reading, although nothing on the disk has
  // changed.
  ann.invalidate();
  expect(await read(ann)).toEqual(UNCONFIRMED);
});

test('a change that the witness did not hear of is told again, and the marks name what it confirms', async () => {
  const { ann, line } = await setUp();
  let marks = new Map<string, bigint>();
  const change = ann.transact(
    ANN,
    async (turn) => {
      // By now the first request has been answered, so the cut hits the one that would confirm the
      // change.
      line.isDown = true;
      await turn.putSession(ANN, 7n, utf8('a group'));
    },
    always,
    () => expect.unreachable(),
  );
  expect(await change).toEqual(UNCONFIRMED);
  expect(await read(ann)).toEqual(UNCONFIRMED);
  line.isDown = false;
  // This turn writes nothing, yet it finds generation 7 and gets it confirmed. The marks are told
  // here and not in the failed attempt, whose callback must not run.
  const later = await ann.transact(
    ANN,
    async (turn) => (await turn.readSession(ANN))?.generation,
    always,
    (told) => {
      marks = new Map(told);
    },
  );
  expect(later).toMatchObject({ state: 'active', value: 7n });
  expect(marks).toEqual(new Map([[ANN, 7n]]));
});

test('an old copy of this browser is fenced, and a witness that does not know the person is waited for', async () => {
  const { name, ann, openWindow } = await setUp();
  await put(ann, 'one');
  const restore = await copyDatabase(name);
  await put(ann, 'two');
  await restore();
  // The witness has confirmed "two" while the disk is back at "one". The fence then holds for the
  // older window too.
  expect(await put(openWindow(), 'three')).toEqual(fencedFor('older-state'));
  expect(await ann.status(ANN)).toEqual(fencedFor('older-state'));

  const unknown = await setUp({ isEnrolled: false });
  // A witness that doesn't know the person leads to waiting, not to a fence, so enrolling later is
  // enough to go on.
  expect(await unknown.ann.status(ANN)).toEqual({ ...UNCONFIRMED, refused: true });
  unknown.witness.enrol(unknown.enrolment);
  expect(await unknown.ann.status(ANN)).toMatchObject({ state: 'active' });
});

test('damage is fenced for good, and mistakes of a caller are not', async () => {
  const { ann } = await setUp();
  await put(ann, 'one');
  const fails = (error: Error) =>
    ann.transact(
      ANN,
      async () => {
        throw error;
      },
      always,
    );
  // Errors thrown by the caller's own work come back unchanged, even one of the storage's own
  // class. Only InvalidVaultError says that the data is damaged.
  for (const error of [new Error('a mistake'), new PersonaStorageError('invalid')]) {
    await expect(fails(error)).rejects.toBe(error);
    expect(await ann.status(ANN)).toMatchObject({ state: 'active' });
  }
  expect(await fails(new InvalidVaultError('damaged'))).toEqual(fencedFor('invalid-vault'));
  expect(await ann.status(ANN)).toEqual(fencedFor('invalid-vault'));

  const lost = await setUp();
  const database = await openDB(lost.name);
  for (const row of await database.getAllKeys('keys')) {
    // Each row keeps its outer part and loses the rest, which is reported as a lost seal.
    if (row !== 'names') await database.put('keys', { outer: (await database.get('keys', row)).outer }, row);
  }
  database.close();
  expect(await lost.ann.status(ANN)).toEqual(fencedFor('seal-lost'));
});

test('a person who has lost a key of this browser learns which subject to retire, unless no witness knew it', async () => {
  const name = `coordinator-${crypto.randomUUID()}`;
  const { enrolment, status, start } = await enrolledPersona(name);
  const { store, coordinator } = start();
  await store.withPersona(BEN, (handle) => handle.create());
  const database = await openDB(name);
  for (const row of await database.getAllKeys('keys')) {
    const { outer } = await database.get('keys', row);
    // Ben was created but never enrolled, so his marker has no subject. His row is emptied
    // entirely, while Ann's keeps its outer part.
    const isBens = (await database.get('markers', row))?.subject === null;
    if (row !== 'names') await database.put('keys', isBens ? {} : { outer }, row);
  }
  database.close();
  const lost = { state: 'fenced', reason: 'seal-lost', subject: enrolment.subject, isVerified: true };
  // Asked twice, because the first answer must not use up what the second needs to name the
  // subject.
  expect([await status(), await status()]).toEqual([expect.objectContaining(lost), expect.objectContaining(lost)]);
  // No witness has to retire Ben, so clearing him leaves no fence and he can be created anew.
  expect(await coordinator.clear(BEN, always)).toEqual(NOT_ENROLLED);
  expect(await store.withPersona(BEN, (handle) => handle.create())).toMatchObject({ record: { persona: BEN } });
});

test('a change without room is refused before the witness hears of it, and all others go on', async () => {
  const { ann, line } = await setUp();
  const large = new Uint8Array(8_000_000);
  const add = (...ids: string[]) =>
    ann.transact(ANN, async (turn) => void (await Promise.all(ids.map((id) => turn.putVault(id, large)))), always);
  // Eight vaults of 8,000,000 bytes make 64,000,000 and fit; the ninth would make 72,000,000.
  expect(await add('01', '02', '03', '04', '05', '06', '07', '08')).toMatchObject({ state: 'active' });
  const { asked } = line;
  await expect(add('09')).rejects.toThrow('There is no room left');
  expect(line.asked).toBe(asked + 1); // the request that looks how things stand
  expect(await put(ann, 'small')).toMatchObject({ state: 'active' });
});

test('a caller who is no longer current gets nothing, and nothing is changed', async () => {
  const { ann, line } = await setUp();
  let isCurrent = true;
  const change = ann.transact(
    ANN,
    async (turn) => {
      await turn.putVault(ID, utf8('one'));
      // The caller goes stale after its write but before the turn ends, so the write must be
      // thrown away and the confirming request not sent.
      isCurrent = false;
    },
    () => isCurrent,
  );
  expect(await change).toEqual({ state: 'pending', reason: 'stale', refused: false });
  expect(line.asked).toBe(1);
  await ann.status(ANN);
  expect(await read(ann)).toMatchObject({ value: 'nothing' });
});

test('an effect has the person to itself, and cannot enter again', async () => {
  const { ann, openWindow } = await setUp();
  await put(ann, 'one');
  const order: string[] = [];
  const result = await ann.withConfirmedEffect(
    ANN,
    async (view) => (await view.readVault(ID)) ?? utf8(''),
    async (bytes) => {
      // Not awaited on purpose: the change waits for the effect to end, so waiting for it here
      // would never finish.
      void put(openWindow(), 'two').then(() => order.push('changed'));
      // Entering again from inside fails at once, where waiting for its own turn would block for
      // good.
      await expect(ann.status(ANN)).rejects.toThrow('Recursive persona entry');
      order.push(`sent ${fromUtf8(bytes)}`);
      return 'done';
    },
    always,
  );
  expect(result).toMatchObject({ state: 'active', value: 'done' });
  // The change ends some time after the effect has returned, hence the poll.
  await expect.poll(() => order).toEqual(['sent one', 'changed']);
});

test('cleared keys are gone at once, and another installation may come when the witness has retired the old one', async () => {
  const { ann, line, witness, enrolment, openWindow } = await setUp();
  await put(ann, 'one');
  // The third argument names the installation that the caller means to clear. A wrong one is a
  // conflict and clears nothing.
  await expect(ann.clear(ANN, always, ANN)).rejects.toEqual(expect.objectContaining({ code: 'conflict' }));
  line.isDown = true;
  // Clearing works without the witness. "retiring" stays true until the witness has retired the
  // subject, even for a new window with the line restored.
  expect(await ann.clear(ANN, always, enrolment.installation)).toEqual(fencedFor('cleared', true));
  line.isDown = false;
  expect(await openWindow().status(ANN)).toEqual(fencedFor('cleared', true));
  // The keeper's confirmation is refused while the witness still has the installation.
  expect(await ann.keeperConfirmsRetired(ANN, enrolment.subject, always)).toBe(false);
  witness.retire(enrolment.subject);
  expect(await ann.status(ANN)).toEqual(NOT_ENROLLED);
  expect(await ann.keeperConfirmsRetired(ANN, enrolment.subject, always)).toBe(true);
});

test('the keeper’s word counts for an installation that its witness has retired', async () => {
  const { ann, witness, enrolment } = await setUp();
  await put(ann, 'one');
  witness.retire(enrolment.subject);
  expect(await ann.status(ANN)).toEqual(fencedFor('retired'));
  // Here the witness retired it first, and clearing doesn't lift that fence. It takes the keeper's
  // confirmation with the right subject; ANN is a wrong one.
  expect(await ann.clear(ANN, always)).toEqual(fencedFor('retired'));
  expect(await ann.keeperConfirmsRetired(ANN, ANN, always)).toBe(false);
  expect(await ann.keeperConfirmsRetired(ANN, enrolment.subject, always)).toBe(true);
  expect(await ann.status(ANN)).toEqual(NOT_ENROLLED);
});
