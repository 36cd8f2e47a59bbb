/*
 * Runs followKnownPeople, and the messaging rules built on it, against a fake page with a memory
 * relay and a fake clock. Each test opens a window and waits for the account’s records before it
 * asks about anybody, because isBlocked and inRooms.has answer false for everyone until then. Two
 * windows that share one record store show what outlasts a window. The last test also gives the
 * account a signer, so that contacts can arrive through the relay.
 */
import { expect, test, vi } from 'vitest';
import { fromHex } from '../../../lib/crypto/bytes.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { createLargeRecordStore } from '../../../lib/storage/large-records.ts';
import { createLocalSignerFromNsec } from '../../../obrin-login/src/local-signer.ts';
import { SECRET_1 } from '../../../obrin-login/src/login-fixture.ts';
import { ContactsSigner } from '../../../testing/contacts-signer.ts';
import { expectWarning } from '../../../testing/expect-warning.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../testing/memory-relay.ts';
import type { ActingPerson } from '../account/acting-person.ts';
import type { LookupSettings } from '../account/profile/profile-settings.ts';
import type { Page } from '../open/page.ts';
import type { SignerContacts } from '../signer-contacts/signer-contacts.ts';
import { followKnownPeople } from './known-people.ts';
import { createPeopleOffers } from './pane/host.ts';
import { createMessagingRules } from './rules.ts';

const [ANN, BEN, CEM] = ['a', 'b', 'c'].map((digit) => digit.repeat(64)) as [string, string, string];
/**
 * Numbers the stores, so that a window without a store handed to it does not find what an earlier
 * one has kept.
 */
let devices = 0;

/** Ann acts at a window that reaches nobody. */
function openWindow(
  largeRecords = createLargeRecordStore(`known-${devices++}`),
  current: { readonly pubkey: string } | null = null,
) {
  const clock = createFakeClock();
  const relay = createMemoryRelay();
  const changed = createListeners();
  // `remembered` decides whose people are opened, while `current` carries the signer. Without a
  // `current` the window still opens Ann’s people.
  const account = {
    current,
    remembered: { pubkey: current?.pubkey ?? ANN, method: 'nip07' } as { pubkey: string } | null,
    onChange: changed.add,
  };
  // While `nostr` is false, `mayAsk` is false for both the box checker and the follow list, even
  // though the settings below allow profiles.
  const network = { nostr: false, fetch, listen: () => () => {} };
  const page = {
    clock,
    largeRecords,
    network,
    profileRelays: [],
    relays: { pool: relay.connect },
    window: new EventTarget(),
    // Runs the work at once and excludes nobody.
    lock: (_name: string, work: () => Promise<unknown>) => work(),
  } as unknown as Page;
  const settings = { profiles: true, addresses: false, listen: () => () => {} } as unknown as LookupSettings;
  const offers = createPeopleOffers();
  const known = followKnownPeople(page, { account } as unknown as ActingPerson, settings, offers);
  const node = { isOwn: false };
  const rules = createMessagingRules({
    account: account as never,
    network: { nostr: true },
    known,
    // Read anew at each call, so a test can change `isOwn` after the rules exist.
    ownsNode: () => node.isOwn,
  });
  // `remembered` has to change before the listeners are told: update() compares it with the
  // account that is open and does nothing if they are equal. Null closes the people and leaves
  // `current` null.
  function becomes(pubkey: string | null): void {
    account.remembered = pubkey === null ? null : { pubkey };
    changed.tell();
  }
  return { clock, relay, largeRecords, known, offers, rules, node, becomes };
}

test('a blocked person is blocked in rooms from the start, for one account alone', async () => {
  const first = openWindow();
  await first.known.inRooms.opened;
  // Awaited, because the second window reads this block from the same store.
  await first.known.current?.blocks.block(BEN);
  const changed = vi.fn();

  const { known, rules, becomes } = openWindow(first.largeRecords);
  // Added before the wait: blocksChanged is told when the records have opened, and a later
  // listener would miss that.
  known.inRooms.onChange(changed);
  await known.inRooms.opened;
  expect(changed).toHaveBeenCalled();
  expect([BEN, CEM].map(known.inRooms.has)).toEqual([true, false]);
  expect(rules.whyCannotMessage(BEN)).toContain('Blocked on this device.');
  becomes(CEM);
  // `opened` is a getter and now belongs to Cem’s records. Without this wait the next check would
  // pass for any record, since nobody counts as blocked before opening.
  await known.inRooms.opened;
  expect([known.inRooms.has(BEN), known.isBlocked(BEN)]).toEqual([false, false]);
  becomes(null);
  expect([known.current, known.isBlocked(BEN)]).toEqual([null, false]);
});

test('while contacts cannot be read, no one can write to the person, and the person stays in their rooms', async () => {
  expectWarning('The contacts of the signer application cannot be read');
  // Wanted only for its store. The window under test opens after the unreadable state has been
  // written, so it finds that state on its first read.
  const { largeRecords } = openWindow();
  await largeRecords.of(ANN, 'signer-contacts').write(new Map([['state', '{}']]));
  const { known, rules } = openWindow(largeRecords);
  await known.inRooms.opened;
  // With the contacts 'unavailable', isBlocked answers true for everyone but the account itself.
  // inRooms.has leaves that status out and asks only for blocks that are known, so Ben stays in
  // the rooms.
  expect([known.isBlocked(BEN), known.isBlocked(ANN), known.inRooms.has(BEN)]).toEqual([true, false, false]);
  expect(rules.whyCannotMessage(BEN)).toBe('You have blocked this person in Obrin.');
});

test('a person can call and invite only people whom they know', async () => {
  const { known, offers, rules, node } = openWindow();
  await known.inRooms.opened;
  const reason = 'Exchange contact cards first.';
  const orNode = `${reason} Pair your Quendle node in Settings › Calls to invite someone you don’t follow.`;
  expect([rules.whyCannotMessage(BEN), rules.needsCard(BEN)]).toEqual([reason, true]);
  expect(rules.inviteOptions(BEN, false)).toEqual({
    privateChat: { existing: false, enabled: false, reason: orNode },
    room: { enabled: false, reason: orNode },
  });
  // No listener is told, yet the next inviteOptions already sees the node.
  node.isOwn = true;
  expect(rules.inviteOptions(BEN, false).privateChat).toEqual({ existing: false, enabled: true, reason: null });
  // An offered private chat is enough for isContact, which looks into `offers.chats`; Ben has
  // neither a card nor a follow here.
  offers.add({ onClose() {} }, { privateChats: () => new Map([[BEN, { title: 'Ben', open() {} }]]) });
  expect([known.isContact(BEN), rules.whyCannotMessage(BEN)]).toEqual([true, null]);
  await known.current?.blocks.block(BEN);
  // The chat still makes Ben a contact and the node is still the person’s own; the block outweighs
  // both.
  expect(rules.inviteOptions(BEN, true).privateChat).toMatchObject({ existing: false, enabled: false });
  expect(rules.needsCard(BEN)).toBe(false);
});

test('the account’s signer opens what the signer application shares', async () => {
  const signer = createLocalSignerFromNsec(SECRET_1);
  const { pubkey, method } = signer;
  // The account needs a `current` with its signer here, and `remembered` takes the same pubkey
  // from it.
  const { clock, relay, known } = openWindow(undefined, { pubkey, method, signer } as never);
  // Built on the same secret as the account’s signer, so both act for one key.
  const application = new ContactsSigner(fromHex(SECRET_1), new Uint8Array(32).fill(2));
  const contacts = known.current?.signerContacts as SignerContacts;
  await contacts.opened;
  const { publish } = relay.connect();
  const pairing = contacts.pair('wss://relay.example/', []);
  // Started but not awaited: it can end only after the answer below, which is itself made from the
  // pairing’s `uri`.
  const ending = pairing.wait(async () => true);
  await publish(application.answer(pairing.uri, nowSeconds(clock)));
  expect(await ending).toBe('paired');
  const ben = { contactId: '1'.repeat(32), identities: [{ pubkey: BEN }], displayName: 'Ben' };
  await publish(await application.share([ben], nowSeconds(clock)));
  // Polled, since the shared contact is received and opened apart from the publishing.
  await expect.poll(() => contacts.find(BEN)?.name).toBe('Ben');
});
