/*
 * Tests the people column in a browser page, with an inbox made of plain values and mocks. Each
 * test calls open for a fresh column; to change the account or the status, it sets a field on here
 * and then calls tell, so that the column reads it again. The checks look at the text in the list
 * and at the calls that reach the mocks.
 */
import { npubEncode } from 'nostr-tools/nip19';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { createListeners } from '../../../lib/flow/listeners.ts';
import type { PageInbox } from './inbox/connect-inbox.ts';
import type { InboxStatus, InboxThread, PeopleInbox } from './inbox/people-inbox.ts';
import { createPeopleColumn } from './people-column.tsx';

/**
 * Each key is one hex digit repeated 64 times, the length of a Nostr public key. ANN is the
 * signed-in account, and DAN has no thread.
 */
const [ANN, BEN, CEM, DAN] = ['a', 'b', 'c', 'd'].map((digit) => digit.repeat(64)) as [string, string, string, string];

/**
 * The message comes from the peer unless an author is given; with ANN as author it is the
 * account's own, which the list starts with 'You:'.
 */
const threadWith = (peer: string, text: string, author = peer): InboxThread => ({
  ...{ peer, unread: 1, sent: 0 },
  messages: [{ id: text, author, sentAt: 1, text, members: [ANN, peer], peer }],
});

function open() {
  const [list, bar] = [document.createElement('section'), document.createElement('header')];
  // The tests share one document, so this also removes the elements of the test before.
  document.body.replaceChildren(list, bar);
  const changed = createListeners();
  const here: { account: string | null; status: InboxStatus | null } = { account: ANN, status: null };
  const current: PeopleInbox = {
    threads: [threadWith(BEN, 'Hello', ANN), threadWith(CEM, 'Buy this')],
    // A getter, so that a status set on here later is seen; a plain property would keep the null
    // of this moment. The account below is a function for the same reason.
    get status() {
      return here.status;
    },
    // CEM has written but is not known here, which makes that thread a request.
    isKnown: (pubkey) => pubkey === BEN,
    onChange: changed.add,
    recordOutgoing() {},
    markRead: async () => true,
    refresh: vi.fn(),
  };
  const show = vi.fn();
  const needs = { signIn: vi.fn(), openInboxRelays: vi.fn() };
  createPeopleColumn({
    ...{ list, bar, show, ...needs },
    inbox: { current, onChange: changed.add } as unknown as PageInbox,
    account: () => here.account,
    timeText: () => '14:20',
  });
  const rows = () => [...list.querySelectorAll('.row-line')].map((line) => line.textContent);
  return { list, here, current, show, rows, tell: changed.tell, ...needs };
}

test('the list shows what friends said, and of strangers only that they wrote', () => {
  expect(open().rows()).toEqual(['You: Hello', 'Message request']);
});

test('somebody is found by their key, and is gone from the screen with the account', async () => {
  const { list, here, show, tell } = open();
  const field = list.querySelector('input') as HTMLInputElement;
  await userEvent.fill(field, 'npub1nothing');
  expect(list.textContent).toContain('That is not a whole key.');
  await userEvent.fill(field, npubEncode(DAN));
  await userEvent.keyboard('{Enter}');
  // DAN has no thread, so the typed key alone opens them, and not as a request. CEM below is found
  // the same way but stays a request.
  expect(show).toHaveBeenLastCalledWith(expect.objectContaining({ pubkey: DAN, isRequest: false }));
  await userEvent.fill(field, npubEncode(CEM));
  await userEvent.keyboard('{Enter}');
  expect(show).toHaveBeenLastCalledWith(expect.objectContaining({ pubkey: CEM, isRequest: true }));
  here.account = null;
  tell();
  expect(show).toHaveBeenLastCalledWith(null);
  expect(list.textContent).toContain('Sign in with Nostr');
});

test('what keeps messages away stands above the list, with what helps', async () => {
  const { list, here, current, openInboxRelays, tell } = open();
  for (const [code, label, helps] of [
    ['noRelays', 'Set up', openInboxRelays],
    ['moreWaiting', 'Refresh', current.refresh],
  ] as const) {
    // Both rounds use the same column, so the second status has to replace the button of the
    // first.
    here.status = { code, text: 'Something is missing.' };
    tell();
    const button = list.querySelector('#peopleInboxLine button') as HTMLButtonElement;
    expect(button.textContent).toBe(label);
    await userEvent.click(button);
    expect(helps).toHaveBeenCalledOnce();
  }
});
