/*
 * Drives the message dialogs in a browser page, from the offered entries down to the signer, with
 * an array standing in for the relay. Each test builds its own world with `setUp`, and those that
 * open a dialog put events into `stored` and then press buttons by name. The `asked` counters tell
 * how often the extension had to decrypt, which shows that loading alone asks nothing of it.
 * Loading and opening are asynchronous, so texts and statuses are waited for.
 */
import { encrypt, decrypt as openNip04 } from 'nostr-tools/nip04';
import { getConversationKey, decrypt as openNip44 } from 'nostr-tools/nip44';
import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { createLife } from '../../../../lib/flow/life.ts';
import { INVITATION_TAG } from '../../../../lib/gift-wrap/layers.ts';
import { type Filter, type NostrEvent, signEvent, type UnsignedEvent } from '../../../../lib/nostr/event.ts';
import { matchesAny } from '../../../../lib/nostr/filter.ts';
import { createNip07Signer } from '../../../../obrin-login/src/nip07-signer.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import type { ActingPerson } from '../../account/acting-person.ts';
import type { Page } from '../../open/page.ts';
import { createMemoryRecords, createWriter, openInbox } from '../inbox/inbox-fixture.ts';
import type { InvitationKept } from '../inbox/people-inbox.ts';
import { connectExtensionMessages } from './extension-messages.ts';

// The tests share one document and `press` takes the first button of a name, so a dialog left open
// would catch the presses of the next test.
afterEach(() => {
  for (const dialog of document.querySelectorAll('dialog')) dialog.remove();
  vi.restoreAllMocks();
});

const CEM = 'ce'.repeat(32);

/** Ann has a browser extension, and one relay on which everything lies that is not in her inbox. */
async function setUp(method = 'nip07') {
  const clock = createFakeClock();
  const [ann, ben] = [createWriter(clock, Math.random), createWriter(clock, Math.random)];
  const stored: NostrEvent[] = [];
  const asked = { nip04: 0, nip44: 0, isRefusing: false };
  // The count goes up before the refusal, so a refused question is counted as well.
  const ask = (name: 'nip04' | 'nip44') => {
    asked[name]++;
    if (asked.isRefusing) throw new Error('User rejected');
  };
  const extension = {
    getPublicKey: async () => ann.pubkey,
    signEvent: async (event: UnsignedEvent) => signEvent(event, ann.secretKey),
    nip04: {
      async decrypt(peer: string, payload: string) {
        ask('nip04');
        return openNip04(ann.secretKey, peer, payload);
      },
    },
    nip44: {
      async decrypt(peer: string, payload: string) {
        ask('nip44');
        return openNip44(payload, getConversationKey(ann.secretKey, peer));
      },
    },
  };
  // The signer is the app's own over a fake extension, so a decryption in the dialogs ends up in
  // the counters above.
  const signer = await createNip07Signer({ nostr: extension }, clock);
  const life = createLife();
  const account = { life, current: { pubkey: ann.pubkey, method, signer } };
  const pool = {
    describe: () => [{ url: 'wss://a.example/', read: true, write: true }],
    // Answers newest first and cut at the limit, which the paging relies on: it goes on from the
    // older end of a page. Without a limit, `slice` gives everything that matched.
    async query(_url: string, [filter = {}]: readonly Filter[]) {
      const found = stored.filter((event) => matchesAny([filter], event)).sort((a, b) => b.created_at - a.created_at);
      return { events: found.slice(0, filter.limit), complete: true };
    },
    close() {},
  };
  const world = { invitation: 'open' as InvitationKept, reply: vi.fn(), reviewInvitations: vi.fn() };
  const inbox = openInbox([], { account: ann.pubkey, clock, records: createMemoryRecords(), signer: () => 'away' });
  const offered = connectExtensionMessages(
    { window, clock, relays: { pool: () => pool } } as unknown as Page,
    { account } as unknown as ActingPerson,
    {
      inbox: () => inbox,
      isBlocked: (pubkey) => pubkey === CEM,
      // Read when it is called, so a test can still change `world.invitation` after `setUp`.
      keepInvitation: async () => world.invitation,
      reply: world.reply,
      reviewInvitations: world.reviewInvitations,
    },
  );
  return { clock, ann, ben, stored, asked, life, inbox, offered, world };
}

const press = (name: string) => page.getByRole('button', { name }).first().click();
const status = () => document.querySelector('dialog [role="status"]')?.textContent;

test('only a person who signs in with an extension is offered the messages that only extensions open', async () => {
  expect((await setUp()).offered().map(({ label }) => label)).toEqual(['Nostr messages…', 'Legacy messages…']);
  expect((await setUp('bunker')).offered()).toEqual([]);
});

test('a message that lies elsewhere is opened on a press, stays in People, and can be answered there', async () => {
  const { ann, ben, stored, asked, inbox, offered, world } = await setUp();
  stored.push((await ben.writes(ann.pubkey, 'Are you there?')).copy);
  offered()[0]?.open();
  await press('Load account messages');
  await expect.element(page.getByText('Encrypted message or invitation copy')).toBeVisible();
  // Loading listed the copy while the extension was not asked to decrypt anything.
  expect(asked.nip44).toBe(0);

  asked.isRefusing = true;
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await press('Open message');
  await expect.element(page.getByText('This copy could not be opened or kept.')).toBeVisible();
  asked.isRefusing = false;
  await press('Try opening again');
  // The button that was pressed is gone once the message is open, so the focus must have moved to
  // its text. The refused attempt before it left the copy in place to be tried again.
  await expect.element(page.getByText('Are you there?')).toHaveFocus();
  expect(inbox.threads).toMatchObject([{ peer: ben.pubkey, unread: 0, messages: [{ text: 'Are you there?' }] }]);

  // Refreshing must leave the opened message open and ask for no further decryption; the last line
  // compares against this count.
  const before = asked.nip44;
  await press('Refresh account messages');
  await expect.element(page.getByText('Are you there?')).toBeVisible();
  await press('Reply on Nostr');
  expect(world.reply).toHaveBeenCalledExactlyOnceWith(ben.pubkey);
  expect([document.querySelector('dialog'), asked.nip44]).toEqual([null, before]);
});

// `later` is neither `open` nor `declined`, so `open` in open-nostr-messages.ts throws and the row
// reads as refused. Of the three cases, `open` alone leads on to a button.
test.each([
  { invitation: 'open', says: 'Conversation invitation kept.', leadsOn: true },
  { invitation: 'declined', says: 'This invitation was already dismissed.' },
  { invitation: 'later', says: 'This copy could not be opened or kept.' },
] as const)('an invitation that is $invitation: $says', async ({ invitation, says, leadsOn = false }) => {
  const { ann, ben, stored, offered, world } = await setUp();
  world.invitation = invitation;
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { copy } = await ben.writes(ann.pubkey, 'link', { tags: [[INVITATION_TAG, '1', CEM]] });
  stored.push(copy);
  offered()[0]?.open();
  await press('Load account messages');
  await press('Open message');
  await expect.element(page.getByText(says)).toBeVisible();
  if (leadsOn) await press('Review invitation');
  expect(world.reviewInvitations).toHaveBeenCalledTimes(leadsOn ? 1 : 0);
});

test('legacy messages are opened one by one, and are gone with the sign-in', async () => {
  const { ann, ben, stored, asked, life, offered, inbox } = await setUp();
  const write = (text: string, createdAt: number) => {
    const content = encrypt(ben.secretKey, ann.pubkey, text);
    return signEvent({ kind: 4, created_at: createdAt, tags: [['p', ann.pubkey]], content }, ben.secretKey);
  };
  // The third event is signed by Ben and then given another pubkey, which works because the fake
  // pool checks no signatures. `isBlocked` answers true for that pubkey.
  stored.push(write('Older', 1), write('Newer', 2), { ...write('Blocked', 3), pubkey: CEM });
  // no calendar reaches that far
  stored.push(write('Far', Number.MAX_SAFE_INTEGER));
  offered()[1]?.open();
  await press('Load legacy messages');
  // Four events were stored and the one from the blocked pubkey is left out, which makes three.
  await expect.poll(status).toContain('3 legacy messages received.');
  await expect.element(page.getByText('Message date unavailable')).toBeVisible();
  expect(asked.nip04).toBe(0);
  // Rows stand newest first, so they are Far, Newer, Older, and the zero-based index 1 is Newer.
  await page.getByRole('button', { name: 'Open message' }).nth(1).click();
  await expect.element(page.getByText('Newer', { exact: true })).toBeVisible();
  // One press cost one decryption, and a legacy message that was opened does not enter the inbox.
  expect([asked.nip04, inbox.threads]).toEqual([1, []]);
  // The sheet hangs on the account's life, so ending that life must take the dialog away without a
  // press.
  void life.close();
  await expect.poll(() => document.querySelector('dialog')).toBeNull();
});

test('a sender of hundreds of messages hides none of a friend’s', async () => {
  const { ann, ben, stored, offered } = await setUp();
  // Somebody else's copy, repeated below 200 times. Ben's copy gets the time 1, so it lies behind
  // all of them.
  const { copy } = await createWriter(createFakeClock(), Math.random).writes(ann.pubkey, 'Hello');
  const { copy: old } = await ben.writes(ann.pubkey, 'Are you there?');
  stored.push({ ...old, created_at: 1 });
  for (let count = 0; count < 200; count++) {
    // The ids must differ, since messages are kept by id and repeats would fall together: count 10
    // gives 63 zeros and an `a`. Each copy is a second older than the one before.
    stored.push({ ...copy, id: count.toString(16).padStart(64, '0'), created_at: copy.created_at - count });
  }
  offered()[0]?.open();
  const rows = () => document.querySelectorAll('dialog li').length;
  await press('Load account messages');
  await expect.poll(status).toContain('The inbox input limit was reached.');
  // With one relay, a reading has 128 places, and the stranger's newest copies fill them.
  expect(rows()).toBe(128);
  await press('Refresh account messages');
  await expect.poll(status).toContain('The relay query ended or timed out.');
  // The second reading goes on where the first stopped and finds the other 72 copies and Ben's:
  // 128 + 73 = 201.
  expect(rows()).toBe(201);
});
