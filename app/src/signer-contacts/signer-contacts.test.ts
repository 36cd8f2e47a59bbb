/*
 * Drives the contacts from pairing to lapse, with an in-memory relay, a clock that the tests move
 * by hand and a signer that plays the application. `setUp` joins these, `link` goes through a
 * whole pairing, and the tests then publish shared copies and poll the view, because copies are
 * opened asynchronously. Proposals do not reach the relay but land in `batches`, where they can be
 * read. A further `open` stands for another window, or a later start, on the same records.
 */
import { expect, test, vi } from 'vitest';
import { conversationKey, encryptNip44 } from '../../../lib/crypto/nip44.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { type NostrEvent, signEvent, type UnsignedEvent } from '../../../lib/nostr/event.ts';
import { createLargeRecordStore } from '../../../lib/storage/large-records.ts';
import { ContactsSigner } from '../../../testing/contacts-signer.ts';
import { expectWarning } from '../../../testing/expect-warning.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../testing/memory-relay.ts';
import type { PoolView } from '../relays/pool-view.ts';
import { acknowledgementTag, pairingCode, projectionTag } from './pairing.ts';
import { type Scope, TIER } from './scopes.ts';
import { createSignerContacts } from './signer-contacts.ts';

/**
 * Fixed keys give the same public keys in every run, which the literal pairing code below depends
 * on.
 */
const [annSk, benSk, catSk] = [1, 2, 3].map((byte) => new Uint8Array(32).fill(byte)) as [
  Uint8Array,
  Uint8Array,
  Uint8Array,
];
const [ANN, BEN, CAT] = [annSk, benSk, catSk].map(publicKeyOf) as [string, string, string];
const RELAY = 'wss://relay.example/';
/**
 * `more` is spread last, so a test can add fields or replace the ones given here.
 */
const person = (digit: string, pubkey: string, more = {}) => ({
  contactId: digit.repeat(32),
  identities: [{ pubkey }],
  ...more,
});

test('codes and places are those of the application', () => {
  const grantId = 'a1'.repeat(16);
  expect(pairingCode({ account: ANN, challenge: 'c3'.repeat(16), grantId, railPubkey: BEN })).toBe('927989');
  expect([projectionTag(grantId), acknowledgementTag('c3'.repeat(16))]).toEqual([
    '29508d9898346d4cc943b9efc4d73cfc',
    '2f5741496db55a84816ee11b788d3f54',
  ]);
});

/**
 * Numbers the stores, so that no test finds the records of another.
 */
let profiles = 0;

/** An account on one device, whose signer application shares contacts over a relay. */
function setUp() {
  const clock = createFakeClock();
  const relay = createMemoryRelay();
  const signer = new ContactsSigner(annSk, benSk);
  const life = createLife();
  // A spy, so that tests can count how often the signer is asked and let a single call fail.
  const decrypt = vi.fn(async (author: string, payload: string) => signer.open(author, payload));
  const accountSigner = {
    decrypt,
    encrypt: async (peer: string, text: string) => encryptNip44(text, conversationKey(annSk, peer)),
    signEvent: async (event: UnsignedEvent) => signEvent(event, annSk),
  };
  /** What the contacts' own relay was given, by its address. */
  const batches: [relay: string, batch: NostrEvent][] = [];
  // An object and not a plain boolean: tests change it after taking it out of `setUp`, and
  // `publishQuietly` must see that.
  const line = { isCut: false };
  const store = createLargeRecordStore(`contacts-${profiles++}`);
  const windows = new Set<() => void>();
  /** Tells the others. */
  function channel() {
    let own = () => {};
    return {
      // Leaves out the sender's own listener, as a real BroadcastChannel does. Otherwise a window
      // would load again after each of its own saves.
      postMessage() {
        for (const hear of windows) if (hear !== own) hear();
      },
      addEventListener(_type: string, hear: unknown) {
        own = hear as () => void;
        windows.add(own);
      },
    };
  }
  const open = () =>
    createSignerContacts(life, {
      account: ANN,
      records: store.of(ANN, 'contacts'),
      clock,
      signer: accountSigner,
      // Runs the work at once and keeps nobody waiting, so these tests do not cover two windows
      // competing for the lock.
      lock: (_name, work) => work(),
      openPool: () => ({
        ...(relay.connect() as Pick<PoolView, 'subscribe' | 'close'>),
        async publishQuietly(url, event) {
          if (line.isCut) throw new Error('away');
          batches.push([url, event]);
        },
      }),
      channel: channel(),
    });
  const publish = (event: Parameters<ReturnType<typeof relay.connect>['publish']>[0]) => relay.connect().publish(event);
  const now = () => nowSeconds(clock);
  async function link(
    contacts: ReturnType<typeof open>,
    granted?: readonly string[],
    optional: readonly Scope[] = [TIER],
  ) {
    // `wait` is called before the answer is published, so its subscription already stands when the
    // answer arrives. The confirmation accepts any six digits.
    const pairing = contacts.pair(RELAY, optional);
    const ending = pairing.wait(async (code) => /^\d{6}$/.test(code));
    await publish(signer.answer(pairing.uri, now(), granted));
    return ending;
  }
  return { clock, signer, accountSigner, open, publish, now, link, decrypt, store, batches, line };
}

test('whom the application knows and blocks is known here, and the signer is asked once for each copy', async () => {
  const { clock, signer, open, publish, now, link, decrypt } = setUp();
  const contacts = open();
  await contacts.opened;
  expect(contacts.view.status).toBe('disconnected');
  expect(await link(contacts)).toBe('paired');
  expect(contacts.view.status).toBe('waiting');

  await publish(
    await signer.share([person('1', BEN, { displayName: 'Ben' }), person('2', CAT, { blocked: true })], now()),
  );
  await expect.poll(() => contacts.view.status).toBe('ready');
  expect(contacts.view.contacts).toEqual([{ pubkey: BEN, name: 'Ben', tier: null, verification: null, checks: [] }]);
  expect([...contacts.view.blocked]).toEqual([CAT]);

  // Opening again brings the same event from the relay. Its id equals the kept `eventId`, so
  // `receive` returns before decrypting and the count must not move, even after a minute in which
  // a retry would have fallen due.
  const asked = decrypt.mock.calls.length;
  const again = open();
  await again.opened;
  expect(again.view).toEqual(contacts.view);
  await clock.pass(60_000);
  expect(decrypt).toHaveBeenCalledTimes(asked);

  // A day later the copy has expired but its contact is still shown. After 30 more days it has
  // lapsed: the contacts go, while the blocked key stays.
  await clock.pass(86_400_000);
  expect([contacts.view.status, contacts.view.contacts.length]).toEqual(['stale', 1]);
  await clock.pass(30 * 86_400_000);
  expect([contacts.view.status, contacts.view.contacts.length]).toEqual(['lapsed', 0]);

  // The withdrawal carries no contacts at all, yet CAT must remain blocked.
  await publish(await signer.share([], now(), { revoked: true }));
  await expect.poll(() => contacts.view.status).toBe('revoked');
  expect([...contacts.view.blocked]).toEqual([CAT]);
});

test('nothing is taken that was not granted, or not whole', async () => {
  const { signer, open, publish, now, link } = setUp();
  const contacts = open();
  await contacts.opened;
  // Without names and keys the pairing fails before any code is shown, and nothing is saved. The
  // next `link` therefore starts from the same state.
  await expect(link(contacts, ['obrin.contacts.blocks.read'])).rejects.toThrow('did not share names and keys');
  await link(contacts);
  // Each copy is a second later than the one before, so its age is no reason to pass over it. The
  // fourth is turned down because it names another grant.
  const refused = [
    signer.share([person('1', BEN, { avatar: 'x' })], now() + 1),
    signer.share([person('1', BEN, { effectiveTier: 'kin' })], now() + 2),
    signer.share([person('1', BEN)], now() + 3, { expiresAt: now() + 100_000 }),
    signer.share([person('1', BEN)], now() + 4, { grantId: 'b'.repeat(32) }),
  ];
  for (const event of await Promise.all(refused)) await publish(event);
  await publish(await signer.share([person('2', CAT)], now() + 5));
  await expect.poll(() => contacts.view.contacts.map(({ pubkey }) => pubkey)).toEqual([CAT]);
});

test('a sleeping signer or a lost relay changes nothing; a damaged record does', async () => {
  expectWarning('could not be opened yet');
  expectWarning('The contacts of the signer application cannot be read');
  const { clock, signer, open, publish, now, link, decrypt, store } = setUp();
  const contacts = open();
  await contacts.opened;
  await link(contacts);
  // Pairing has used the first decryption, so this failure hits the first copy. That is why two
  // calls are expected below.
  decrypt.mockRejectedValueOnce(new Error('timeout'));
  await publish(await signer.share([person('1', BEN)], now()));
  await expect.poll(() => decrypt).toHaveBeenCalledTimes(2);
  expect(contacts.view.status).toBe('waiting');
  // A minute is longer than the first pause of 30 seconds. `follow` then subscribes anew and gets
  // the same copy again.
  await clock.pass(60_000);
  await expect.poll(() => contacts.view.status).toBe('ready');

  // Valid JSON, but without a pairing or a blocked list, so `readState` throws.
  await store.of(ANN, 'contacts').write(new Map([['state', '{}']]));
  const damaged = open();
  await damaged.opened;
  expect(damaged.view.status).toBe('unavailable');
});

test('what is linked in one window is known in the others', async () => {
  const { signer, open, publish, now, link } = setUp();
  const [one, other] = [open(), open()];
  await Promise.all([one.opened, other.opened]);
  await link(one);
  // No copy has been published yet: the other window can know of the link only from the channel's
  // message and the shared records.
  await expect.poll(() => other.view.status).toBe('waiting');
  await publish(await signer.share([person('1', BEN), person('2', CAT, { blocked: true })], now()));
  await expect.poll(() => [one, other].map(({ view }) => [...view.blocked])).toEqual([[CAT], [CAT]]);
});

test('changes are proposed again with each batch, until the application has taken them or a week has passed', async () => {
  expectWarning('could not be told of the changes');
  const { clock, signer, open, publish, now, link, batches, line } = setUp();
  const contacts = open();
  await contacts.opened;
  await link(contacts, undefined, ['obrin.contacts.propose:add-ken']);
  const add = (pubkey: string, displayName: string) => ({ action: 'add-ken', value: { pubkey, displayName } }) as const;
  const arrived = () => signer.readProposals((batches.at(-1) as (typeof batches)[number])[1]);
  const names = () => arrived().map(({ value }) => (value as { displayName: string }).displayName);

  // Two changes for the same key in one call: only the later one is sent.
  expect(await contacts.propose([add(BEN, 'Ben'), add(BEN, 'Benny')])).toBe(true);
  expect([batches[0]?.[0], names()]).toEqual([RELAY, ['Benny']]);
  const [first] = arrived();
  expect(await contacts.propose([add(CAT, 'Cat')])).toBe(true);
  // The second batch carries Ben's proposal again, unchanged and behind the new one.
  expect(arrived()[1]).toEqual(first);
  // relays keep only the newer one of two batches
  expect(batches.map(([, { created_at }]) => created_at)).toEqual([now(), now() + 1]);

  // Only adding was granted, so a renaming cannot be sent, and neither can an empty list.
  const rename = { action: 'rename-app-label', value: { contactId: '1'.repeat(32), label: 'B' } } as const;
  expect(await contacts.propose([rename])).toBe(false);
  expect(await contacts.propose([])).toBe(false);
  // A batch that could not be published leaves no trace: 'Lost' is missing from the pending
  // proposals checked below.
  line.isCut = true;
  expect(await contacts.propose([add(ANN, 'Lost')])).toBe(false);
  line.isCut = false;

  // The shared copy now contains BEN, so his proposal counts as taken and only Cat's is left.
  await publish(await signer.share([person('1', BEN)], now()));
  await expect.poll(() => contacts.view.status).toBe('ready');
  const again = open();
  await again.opened;
  expect(await again.pendingProposals()).toMatchObject([add(CAT, 'Cat')]);
  // A little more than a week, after which Cat's proposal is no longer sent along.
  await clock.pass(7 * 86_400_000 + 2000);
  expect(await again.propose([add(BEN, 'Ben')])).toBe(true);
  expect(names()).toEqual(['Ben']);
});

test('the contacts’ relay gets nothing in the name of another account to which the person has switched their extension', async () => {
  expectWarning('signed for another account');
  const { accountSigner, open, link, batches } = setUp();
  const contacts = open();
  await contacts.opened;
  await link(contacts, undefined, ['obrin.contacts.propose:add-ken']);
  // Works after opening because `signEvent` is looked up on this object at each call.
  accountSigner.signEvent = async (event) => signEvent(event, catSk);
  expect(await contacts.propose([{ action: 'add-ken', value: { pubkey: BEN, displayName: 'Ben' } }])).toBe(false);
  // The signature is checked before a connection for publishing is opened, so not even a refused
  // batch gets out.
  expect(batches).toEqual([]);
});
