/*
 * Checks how relay lists are chosen, read and written, using really signed events because the
 * lookup verifies signatures. All lists come from one key, so they compete with each other by time
 * and id, and a fixed `NOW` makes the limits on future and expired lists exact.
 */
import { expect, test } from 'vitest';
import { signEvent } from './event.ts';
import {
  conversationRelays,
  INBOX_RELAYS_KIND,
  inboxRelayListTemplate,
  inboxRelaysOf,
  inboxRelaysWithFallback,
  RELAY_LIST_KIND,
} from './inbox-relays.ts';

const secret = new Uint8Array(32).fill(1);
const [A, B, C, D, E] = ['a', 'b', 'c', 'd', 'e'].map((name) => `wss://${name}.example/`) as [
  string,
  string,
  string,
  string,
  string,
];
const list = (kind: number, createdAt: number, tags: readonly (readonly string[])[]) =>
  signEvent({ kind, created_at: createdAt, tags, content: '' }, secret);
const inbox = (createdAt: number, ...urls: readonly string[]) =>
  list(
    INBOX_RELAYS_KIND,
    createdAt,
    urls.map((url) => ['relay', url]),
  );
const NOW = 10;

test('the newest list that the person has signed names their inbox', () => {
  const [older, newer, twin] = [inbox(1, A), inbox(2, B), inbox(2, C)];
  // Both are from second 2, so the smaller id wins. Ids are hashes, so the test has to work out
  // which one that is.
  const first = newer.id < twin.id ? [B] : [C];
  // The newest by time, but with another event's signature: the search must pass over it to the
  // older valid list.
  const forged = { ...inbox(3, D), sig: older.sig };
  expect(inboxRelaysOf([older, newer], newer.pubkey.toUpperCase(), NOW)).toEqual([B]);
  expect(inboxRelaysOf([twin, older, newer], newer.pubkey, NOW)).toEqual(first);
  expect(inboxRelaysOf([forged, older], older.pubkey, NOW)).toEqual([A]);
  expect(inboxRelaysOf([older], 'ab'.repeat(32), NOW)).toEqual([]);
});

test('a list from the future does not count, and an expired one names no inbox', () => {
  // At most 60 seconds ahead is allowed: 70 still counts, 71 does not.
  const [older, early, late] = [inbox(1, A), inbox(NOW + 60, B), inbox(NOW + 61, C)];
  expect(inboxRelaysOf([older, early, late], older.pubkey, NOW)).toEqual([B]);
  // 9 lies before `NOW`, and "soon" becomes NaN, which is never greater than `NOW`. The expired
  // list still hides the older one.
  for (const end of ['9', 'soon']) {
    const over = list(INBOX_RELAYS_KIND, 2, [
      ['relay', B],
      ['expiration', end],
    ]);
    expect(inboxRelaysOf([older, over], older.pubkey, NOW)).toEqual([]);
  }
});

test('an inbox has six relays at most, and without one the person’s reading relays are used', () => {
  const many = Array.from({ length: 8 }, (_, index) => `wss://r${index}.example/`);
  const inboxes = inbox(1, 'ws://far.example', ...many);
  expect(inboxRelaysWithFallback([inboxes], inboxes.pubkey, NOW)).toEqual(many.slice(0, 6));
  const general = list(RELAY_LIST_KIND, 5, [
    ['r', A, 'write'],
    ['r', B, 'read'],
    ['r', C],
  ]);
  expect(inboxRelaysOf([general], general.pubkey, NOW)).toEqual([]);
  // The inbox list without relays leads to the general list, where A is for writing only and C,
  // having no marker, counts for reading.
  expect(inboxRelaysWithFallback([general, inbox(1)], general.pubkey, NOW)).toEqual([B, C]);
});

test('an inbox list names one to six relays, each once', () => {
  const template = { kind: INBOX_RELAYS_KIND, created_at: 7, tags: [['relay', A]], content: '' };
  expect(inboxRelayListTemplate(['wss://a.example'], 7)).toEqual(template);
  const seven = Array.from({ length: 7 }, (_, index) => `wss://r${index}.example/`);
  // Both spellings of A clean to one address, and one is fewer than the two given, so a duplicate
  // gets the same error as a bad address.
  for (const [relays, text] of [
    [[A, 'wss://A.example'], 'every relay must be a wss:// address'],
    [[], 'a DM relay list needs at least one relay'],
    [seven, 'a DM relay list can name at most 6 relays'],
  ] as const) {
    expect(() => inboxRelayListTemplate(relays, 7)).toThrow(text);
  }
});

test('two people write to each other on relays of both', () => {
  const fallback = [D, E];
  expect(conversationRelays({ theirs: [A, B], mine: [C], fallback })).toEqual([A, C, B]);
  // The shared relay counts once, so one fallback relay is added to reach two.
  expect(conversationRelays({ theirs: [A], mine: [A], fallback })).toEqual([A, D]);
  expect(conversationRelays({ theirs: [], mine: [], fallback })).toEqual(fallback);
});
