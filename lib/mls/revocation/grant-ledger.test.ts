/*
 * Runs the grant ledger against a real IndexedDB database through one or several windows that
 * share a lock and a clock. A valid grant from the fixture is the starting point, and the tests
 * change its fields, its state or the time around it. They cover which grants may stand side by
 * side, how the list of an older program is taken over, and what happens when the record is
 * damaged or its owner has gone. Results are often read back through a newly opened window, which
 * shows what was stored and not what one ledger remembers.
 */
import { deleteDB, openDB } from 'idb';
import { beforeEach, expect, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { utf8 } from '../../crypto/bytes.ts';
import { createLife } from '../../flow/life.ts';
import { signEvent } from '../../nostr/event.ts';
import { deviceKey, sealWith } from '../../storage/device-key.ts';
import { createLock } from '../custody/custody-fixture.ts';
import { createGrantLedgers, type GrantLedger } from './grant-ledger.ts';
import { isSavedGrant, qmlsGrantTemplate, type SavedQmlsGrant } from './grant-record.ts';
import { grantFor, lostDevice, node, otherDevice, repeated, T, WEEK } from './revocation-fixture.ts';

const DATABASE = 'quendle-qmls-grants-v1';

// The database outlives a test, so a record or a raised version left by one would change how the
// next one opens.
beforeEach(() => deleteDB(DATABASE));

const grant = grantFor(lostDevice);

// Every change is spread over a valid grant, so one broken rule has to be enough for refusal. The
// case with revokeAfter relies on the fixture having rooms, because a time to end is accepted when
// the list of rooms is empty.
test.each<[string, Partial<SavedQmlsGrant>]>([
  ['does not end what it gives', { revocation: grant.active }],
  ['was signed for another device', { active: grantFor(otherDevice).active }],
  ['ends before it begins', { active: signEvent(qmlsGrantTemplate(grant, 'active', T + 1), repeated(3)) }],
  ['another person has signed', { active: signEvent(qmlsGrantTemplate(grant, 'active', T), repeated(1)) }],
  ['would end under a device that is in a group', { revokeAfter: T + 9 }],
  ['names its groups in no order', { rooms: [...grant.rooms, ...grant.rooms] }],
])('a grant is refused that %s', (_, change) => {
  expect(isSavedGrant(grant)).toBe(true);
  expect(isSavedGrant({ ...grant, ...change })).toBe(false);
});

/** A keeper's browser, with as many windows as the test opens. */
function createBrowser() {
  const [lock, clock] = [createLock(), createFakeClock(T * 1000)];
  // Every call builds its own store with its own blocked flag, while the lock and the clock are
  // shared, as between windows of one browser.
  const openWindow = () => createGrantLedgers({ lock, clock });
  async function open(owner = createLife(), ledgers = openWindow()): Promise<GrantLedger> {
    const ledger = await ledgers(owner);
    if (ledger === 'blocked') throw new Error(ledger);
    return ledger;
  }
  return { lock, clock, openWindow, open };
}

test('a device has either an ordinary grant on a home server or one for storage alone', async () => {
  const { clock, open } = createBrowser();
  const ledger = await open();
  const other = grantFor(otherDevice);
  await ledger.put(grant);
  // This replaces the grant stored just before, since node and device are the same; the list read
  // below therefore has one entry.
  await ledger.put({ ...grant, state: 'revoking' });
  await ledger.claimStorageScope(other);
  expect(await (await open()).all()).toEqual([{ ...grant, state: 'revoking' }]);

  // A grant that is being revoked still counts as live until it is revoked or expires, so it keeps
  // the place taken.
  for (const use of [ledger.claimStorageScope, ledger.assertStorageAvailable]) {
    await expect(use(grant)).rejects.toThrow('live or unconfirmed legacy authority');
    await expect(use(other)).rejects.toThrow('already reserved');
  }
  for (const use of [ledger.put, ledger.assertLegacyScope]) {
    await expect(use(other)).rejects.toThrow('retained storage-only authority');
  }
  // Same node and device, but other details than the reserved scope, which is compared as a whole
  // and not just by its place.
  const renamed = grantFor(otherDevice, 'cd'.repeat(16));
  await expect(ledger.changeStorageScope(renamed, 'active')).rejects.toThrow('scope changed');

  await ledger.changeStorageScope(other, 'revoked');
  await expect(ledger.changeStorageScope(other, 'active')).rejects.toThrow('scope changed');
  // A revoked scope no longer holds the place, so an ordinary grant may follow it.
  await ledger.put(other);
  // After a week the first grant has expired. Its state is still revoking, yet the place is free
  // for storage.
  await clock.pass(WEEK * 1000);
  await ledger.claimStorageScope(grant);
});

/** An older program, which keeps a plain list and knows of no barrier. */
async function openOlderProgram(grants: readonly SavedQmlsGrant[]) {
  const database = await openDB(DATABASE, 1, {
    upgrade(fresh) {
      fresh.createObjectStore('keys');
      fresh.createObjectStore('records', { keyPath: 'key' });
    },
  });
  // The key lies in this same database and the purpose must match byte for byte, or the ledger
  // could not open the list.
  const sealed = await sealWith(
    await deviceKey(database),
    utf8(JSON.stringify(grants)),
    utf8('quendle.qmls-grant-ledger.v1'),
  );
  await database.put('records', { key: 'active', version: 1, ...sealed });
  return database;
}

test('grants of an older program are taken over once it is closed, and it can write none after that', async () => {
  const { openWindow, open, clock } = createBrowser();
  const older = await openOlderProgram([grant]);
  const ledgers = openWindow();
  // The first try leaves its upgrade pending while the older connection is open, so the second
  // must answer at once and not queue behind it.
  for (const _again of [1, 2]) expect(await ledgers(createLife())).toBe('blocked');
  // This window has no pending upgrade of its own to know of, so it waits for the database until
  // its limit of 10,000 ms passes.
  const elsewhere = expect(openWindow()(createLife())).rejects.toThrow('Close it first.');
  await clock.pass(10_000);
  await elsewhere;

  older.close();
  // The pending upgrade aborts itself once it can run, because its caller was already told it was
  // blocked. A later call has to do it again, hence the polling.
  await expect.poll(() => ledgers(createLife())).not.toBe('blocked');
  expect(await (await open()).all()).toEqual([grant]);
  await expect(openDB(DATABASE, 1)).rejects.toThrow(expect.objectContaining({ name: 'VersionError' }));
});

test('the barrier waits for a grant that an older program is about to publish', async () => {
  const { lock, open } = createBrowser();
  (await openOlderProgram([grant])).close();
  const told: string[] = [];
  // The lock is held until the record has version 2. Opening must therefore write the fence before
  // it waits for this lock, or both sides would wait for each other.
  const publishing = lock(`quendle.qmls-grant.${node}.${lostDevice}`, async () => {
    await expect.poll(async () => (await versionOfRecord()) === 2).toBe(true);
    told.push('published');
  });
  await open();
  told.push('open');
  await publishing;
  expect(told).toEqual(['published', 'open']);
});

async function versionOfRecord(): Promise<number> {
  const database = await openDB(DATABASE);
  const { version } = await database.get('records', 'active');
  // A connection left open here would block the upgrade that the test is waiting for.
  database.close();
  return version;
}

test('grants that were damaged are never taken for none, and nothing is written for a keeper who has left', async () => {
  const { open } = createBrowser();
  const keeper = createLife();
  const ledger = await open(keeper);
  await ledger.put(grant);
  const database = await openDB(DATABASE);
  const kept = await database.get('records', 'active');
  // With another nonce the record cannot be unsealed. Since put reads before it writes, it fails
  // and leaves the damaged record in place.
  await database.put('records', { ...kept, nonce: new Uint8Array(12) });
  await expect(ledger.put(grant)).rejects.toThrow('could not be verified');
  // A missing record counts as an empty ledger just in version 1 of the database; after the
  // upgrade it means damage.
  await database.delete('records', 'active');
  await expect(ledger.all()).rejects.toThrow('could not be verified');
  await database.put('records', kept);
  database.close();

  void keeper.close();
  await expect(ledger.put({ ...grant, state: 'revoked' })).rejects.toThrow('barrier is not ready');
  expect(await (await open()).all()).toEqual([grant]);
});
