/*
 * Drives the kept lists against a fake clock, records in memory and a single mocked relay, and
 * looks at what that relay was handed and what can be read back. The tests advance the clock after
 * each call, since giving back and keeping go on in the background and return no promise.
 */
import { expect, test, vi } from 'vitest';
import { nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import { type NostrEvent, signEvent } from '../../../../lib/nostr/event.ts';
import { INBOX_RELAYS_KIND, inboxRelayListTemplate } from '../../../../lib/nostr/inbox-relays.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRecords } from './inbox-fixture.ts';
import { createKeptLists } from './kept-lists.ts';

const DAY: Seconds = 86_400;

/** The device of Ann, whose list is ten days old, and a relay. */
function setUp() {
  const clock = createFakeClock();
  const listAt = (createdAt: Seconds) =>
    signEvent(inboxRelayListTemplate(['wss://ann.example/'], createdAt), new Uint8Array(32).fill(1));
  const list = listAt(nowSeconds(clock) - 10 * DAY);
  let current: { account: string; records: ReturnType<typeof createMemoryRecords> } | null = {
    account: list.pubkey,
    records: createMemoryRecords(),
  };
  const relay = vi.fn(async (_url: string, _event: NostrEvent) => {});
  const kept = createKeptLists({
    clock,
    current: () => current,
    openPool: () => ({ describe: () => [{ url: '', read: true, write: true }], publishQuietly: relay, close() {} }),
  });
  return {
    clock,
    kept,
    list,
    listAt,
    relay,
    /** The kinds of what the relay was given since the last call. */
    given: () => relay.mock.calls.splice(0).map(([, { kind }]) => kind),
    signOut() {
      current = null;
    },
  };
}

test('a copy that no relay has taken is given again the next day, and not in the next week', async () => {
  const { clock, kept, list, relay, given } = setUp();
  // The list itself is taken and its copy refused, so the time of the copy is not noted and the
  // next day tries again.
  relay.mockImplementation(async (_url, { kind }) => {
    if (kind !== INBOX_RELAYS_KIND) throw new Error('The relay wants a pause.');
  });
  const days: number[] = [];
  for (let day = 0; day < 4; day++) {
    kept.giveBack(list);
    // A whole day has to pass: a second call for the same list within it does nothing.
    await clock.pass(DAY * 1000);
    days.push(given().length);
    if (day === 0) relay.mockImplementation(async () => {});
  }
  // Day 0 gives the list and a refused copy, day 1 the list and a copy that is taken. After that
  // the noted time holds the copy back and the list goes alone.
  expect(days).toEqual([2, 2, 1, 1]);
});

test('nothing is copied for an account that has signed out meanwhile', async () => {
  const { clock, kept, list, relay, given, signOut } = setUp();
  relay.mockImplementation(async () => signOut());
  kept.giveBack(list);
  await clock.pass(DAY * 1000);
  expect(given()).toEqual([INBOX_RELAYS_KIND]);
});

test('a newer list stays, unless it is from a time when this clock was ahead', async () => {
  const { clock, kept, list, listAt } = setUp();
  // The list from ahead is written, as it is newer, but reading passes over it. That also lets the
  // older list take its place afterwards.
  const [older, ahead] = [listAt(list.created_at - DAY), listAt(nowSeconds(clock) + 365 * DAY)];
  for (const [next, stays] of [
    [list, list],
    [older, list],
    [ahead, null],
    [older, older],
  ] as const) {
    kept.keep(next);
    await clock.pass(0);
    expect(await kept.read(list.pubkey)).toEqual(stays);
  }
});
