/*
 * Drives the grant endpoint from pairing to publishing, reading and depositing, with a keeper
 * inbox in memory in place of a home server. `createBrowser` puts together endpoint, foreground
 * and ledgers for one account, and its `act` runs work as an operation of its own with a newly
 * opened link. Pairing must come first, since later calls connect with the pairings saved by then.
 * The array `events` is what the inbox holds, so the tests read it to see what really went out.
 */
import { deleteDB } from 'idb';
import { beforeEach, expect, test } from 'vitest';
import { createLife } from '../../../../lib/flow/life.ts';
import { createLock } from '../../../../lib/mls/custody/custody-fixture.ts';
import { device } from '../../../../lib/mls/formats/formats-fixture.ts';
import { readKeeperInboxPermission } from '../../../../lib/mls/formats/inbox-permission.ts';
import { createGrantLedgers } from '../../../../lib/mls/revocation/grant-ledger.ts';
import { createKeeperInbox } from '../../../../lib/mls/revocation/keeper-inbox-fixture.ts';
import { createStorageOutbox } from '../../../../lib/mls/revocation/outbox.ts';
import { prepareStorageRequest } from '../../../../lib/mls/revocation/prepare-storage-request.ts';
import {
  ann,
  grantFor,
  id,
  kay,
  lostDevice,
  memberWith,
  node,
  otherDevice,
  permissionWith,
  signerOf,
  T,
  WEEK,
} from '../../../../lib/mls/revocation/revocation-fixture.ts';
import { wrapRevocationRequest } from '../../../../lib/mls/revocation/send-request.ts';
import { createInboxSigning } from '../../../../lib/mls/vault/sign-inbox-auth.ts';
import { createVaults } from '../../../../lib/mls/vault/vault-fixture.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createRevisionSignal } from '../../../../lib/storage/rendezvous-vault.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createGrantEndpoint, type GrantLink } from './grant-endpoint.ts';
import { createGrantForeground } from './grant-foreground.ts';
import { createLockIfFree, pairingCodeOf, pairRoute } from './link-fixture.ts';

const RELAYS = ['wss://link.example/'];
const UNAVAILABLE = 'The dedicated grant endpoint is unavailable in this foreground account.';
const always = () => true;

// Pairings and grants outlast a test in these databases, and would otherwise be found by the next
// one.
beforeEach(async () => {
  for (const name of ['quendle-qmls-grant-link-v1', 'quendle-qmls-grants-v1']) await deleteDB(name);
});

/** One account's browser, and Kay's home server, which lets in Kay and Ann's device. */
function createBrowser(account: number) {
  // The fixture's T is in seconds and the clock counts milliseconds.
  const [lock, clock] = [createLock(), createFakeClock(T * 1000)];
  const inbox = createKeeperInbox((pubkey) => pubkey === kay || pubkey === device);
  const world = { mayConnect: true };
  const endpoint = createGrantEndpoint({
    lock,
    lockIfFree: createLockIfFree(),
    clock,
    // Stands in for the engine: pairing and sockets work, while a plain request fails the test
    // that makes one.
    start: async () => ({
      pairRoute,
      removeRoute() {},
      request: () => Promise.reject(new Error('No request is expected.')),
      openSocket: inbox.link.openSocket,
      async stop() {},
    }),
  });
  const { run } = createGrantForeground(createGrantLedgers({ lock, clock }));
  async function act<T>(work: (link: GrantLink, ledger: Parameters<Parameters<typeof run>[1]>[1]) => Promise<T>) {
    // Read anew at each check, so a test can set `world.mayConnect` to false in the middle of an
    // operation.
    const open = () => world.mayConnect;
    const result = await run(createLife(), (operation, ledger) =>
      work(endpoint.open(operation, signerOf(account), open), ledger),
    );
    // Any other state becomes an error with the state as its message, so tests of the link need
    // not unpack results.
    if (result.state === 'active') return result.value;
    throw new Error(result.state);
  }
  const pair = () =>
    act(async (link) => {
      // The relays are said here, the first time. Later calls resume without them.
      await link.resume(RELAYS);
      return link.pair(pairingCodeOf(node, clock));
    });
  return { ...inbox, clock, world, act, pair };
}

const request = {
  sender: ann,
  keeper: kay,
  device: lostDevice,
  sessions: [id(41)],
  boxes: [node],
  createdAt: T,
  expiration: T + WEEK,
};

test('a keeper gives a device leave to write, reads what it has left, and publishes grants that are in the ledger', async () => {
  // Account 3 is the keeper: publishing a permission or a grant is refused unless the account is
  // its keeper or issuer.
  const { act, pair, world, events } = createBrowser(3);
  const box = await pair();
  const grant = { ...grantFor(lostDevice), box };
  const permission = readKeeperInboxPermission(permissionWith(), T);
  const wrap = await wrapRevocationRequest(request, { signer: signerOf(1), random: () => 0, current: always });

  await act(async (link, ledger) => {
    await link.publishKeeperInboxPermission(box, permission, always);
    // The ledger has to know the grant before its event may be published.
    await ledger.put({ ...grant, state: 'installing' });
    await link.publishGrant(grant, 'active', always);
    // `splice(0)` also empties the inbox, so the page read below can hold the wrap alone.
    expect(events.splice(0)).toEqual([permission.event, grant.active]);
    events.push(wrap);
    const page = await link.keeperInboxPage(box, { since: T - 9, until: T }, always);
    expect(page).toEqual({ events: [wrap], complete: true });

    events.length = 0;
    // The address is still that of the paired server, so only the comparison of `routeId` can
    // refuse this box.
    const elsewhere = { ...box, routeId: 'elsewhere' };
    await expect(link.publishKeeperInboxPermission(elsewhere, permission, always)).rejects.toThrow(UNAVAILABLE);
    await expect(link.publishGrant(grant, 'revocation', () => false)).rejects.toThrow(UNAVAILABLE);
    world.mayConnect = false;
    // Reading the pairings connects to nothing and asks only whether the operation is current, so
    // it still answers after `mayConnect` has turned false.
    expect(await link.pairedBoxes()).toEqual([box]);
    await expect(link.publishGrant(grant, 'revocation', always)).rejects.toThrow(UNAVAILABLE);
    // None of the three refused calls left an event behind.
    expect(events).toEqual([]);
  });
});

/** Ann, whose device in her hands may write to Kay's inbox for a minute. */
async function withPermission() {
  const { openWindow } = await createVaults();
  const { context, coordinator, vault } = openWindow();
  await vault.overview(context());
  const signal = createRevisionSignal(createMemoryStore(), 'revision');
  // This `now` stays at T whatever the browser's clock does, so the passing of time is noticed by
  // the endpoint and not by the signing.
  const signing = createInboxSigning({ coordinator, signal, now: () => T });
  // By default the person approves and the permission is for the device that the inbox lets in.
  // Each test changes one of the two.
  const allowed = (answer: 'approve' | 'deny' = 'approve', of = device) => ({
    signing,
    context: context(),
    permission: readKeeperInboxPermission(permissionWith({ device: of, expiration: String(T + 60) }), T),
    ask: async () => answer,
  });
  return { context, coordinator, allowed };
}

test('a device leaves a request in the keeper’s inbox only as long as their permission and the person’s word hold', async () => {
  const { allowed } = await withPermission();
  const { act, pair, clock, events } = createBrowser(1);
  const box = await pair();
  const wrap = await wrapRevocationRequest(request, { signer: signerOf(1), random: () => 0, current: always });
  await act(async (link) => {
    // Made before the clock moves, with a permission that runs until T + 60.
    const late = allowed();
    const leave = (by: typeof late, event = wrap) => link.depositKeeperInbox(box, event, by, always);
    const unconfirmed = 'Private keeper deposit was not confirmed.';
    // Pairing and permission are in order in this call and the next, so both get as far as the
    // deposit and fail there, with another text than the endpoint's own.
    await expect(leave(allowed('deny'))).rejects.toThrow(unconfirmed);
    await expect(leave(allowed('approve', otherDevice))).rejects.toThrow(unconfirmed);
    // The tag names Ann where the permission's keeper is Kay, so the wrap is refused before
    // anything connects.
    await expect(leave(allowed(), { ...wrap, tags: [['p', ann]] })).rejects.toThrow(UNAVAILABLE);
    // 60,000 ms bring the clock to T + 60, the very second of expiration, and the permission no
    // longer counts as open.
    await clock.pass(60_000);
    await expect(leave(late)).rejects.toThrow(UNAVAILABLE);
    expect(events).toEqual([]);
  });
});

test('a request about a lost device goes to the keeper’s home server, and counts as sent when it lies there', async () => {
  const { context, coordinator, allowed } = await withPermission();
  const { act, pair, events } = createBrowser(1);
  const box = await pair();
  const depositor = allowed();
  // The group has Ann's device in her hands and a second one, which is the device that the request
  // is about.
  const own = memberWith({ leafId: id(6), own: true, device });
  const target = { leaf: id(5), expectedStorageKeeper: kay, box, permission: depositor.permission.event };
  const group = { session: id(41), members: [own, memberWith({ device: otherDevice })] };
  // The request is prepared in a turn of the coordinator first, and the outbox then sends what
  // came of it.
  const prepared = await coordinator.transact(
    ann,
    (turn) => prepareStorageRequest(turn, { persona: ann, device }, group, target, T),
    always,
  );
  if (prepared.state !== 'active') throw new Error(prepared.state);
  const outbox = createStorageOutbox({ coordinator, context: context(), lock: createLock(), now: () => T });
  const sent = await act((link) =>
    outbox.send(prepared.value, {
      signer: signerOf(1),
      random: () => 0,
      routeId: box.routeId,
      permission: depositor.permission,
      // The outbox hands over its own `current`, which the endpoint asks along with the operation
      // and the permission.
      deposit: (wrap, current) => link.depositKeeperInbox(box, wrap, depositor, current),
    }),
  );
  expect(sent).toMatchObject({ value: { device: otherDevice, requestState: 'sent' } });
  // What lies in the inbox is the wrap, addressed to Kay.
  expect(events).toMatchObject([{ kind: 1059, tags: [['p', kay]] }]);
});

test('a keeper hears why nothing was begun', async () => {
  // No ledger is opened in either case, so the work must not be called: it would throw.
  const blocked = createGrantForeground(async () => 'blocked');
  const work = async () => {
    throw new Error('Nothing is done here.');
  };
  expect(await blocked.run(createLife(), work)).toEqual({ state: 'blocked' });
  const reason = new Error('The disk is broken.');
  const broken = createGrantForeground(() => Promise.reject(reason));
  // A failure to open the ledger comes back as a result with its reason, and `run` itself does not
  // reject.
  expect(await broken.run(createLife(), work)).toEqual({ state: 'refused', reason });
});
