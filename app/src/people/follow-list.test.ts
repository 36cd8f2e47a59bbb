/*
 * Takes one follow list through its life: newer lists replace older ones, the last is kept in
 * records, and a second start reads it back. The relay is a variable whose callbacks the test
 * calls by hand, and both starts share the same records.
 */
import { expect, test } from 'vitest';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { type NostrEvent, signEvent } from '../../../lib/nostr/event.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createFollowList } from './follow-list.ts';
import { createMemoryRecords } from './inbox/inbox-fixture.ts';

const annSk = new Uint8Array(32).fill(1);
const [BEN, CEM] = ['b'.repeat(64), 'c'.repeat(64)] as const;

test('the last list counts until there is a newer one, also while relays are silent and after a start', async () => {
  const clock = createFakeClock();
  const now = nowSeconds(clock);
  const list = (createdAt: number, ...keys: readonly string[]) =>
    signEvent({ kind: 3, created_at: createdAt, tags: keys.map((key) => ['p', key]), content: '' }, annSk);
  const account = list(0).pubkey;
  const records = createMemoryRecords();
  let mayAsk = true;
  let isOpen = false;
  let relay = { give: (_event: NostrEvent) => {}, end: () => {}, isAnswering: true };
  const start = () =>
    createFollowList({
      account,
      clock,
      records,
      mayAsk: () => mayAsk,
      openPool() {
        isOpen = true;
        return {
          subscribe(_filters, onEvent, onStoredEnd) {
            relay = { ...relay, give: (event) => onEvent(event, '', true), end: () => onStoredEnd?.() };
            return () => {};
          },
          health: () => [{ readEvidence: relay.isAnswering ? 'confirmed' : undefined }] as never,
          close: () => {
            isOpen = false;
          },
        };
      },
      onChange() {},
    });

  const first = start();
  first.refresh();
  // Cem's list is taken first and then replaced by the newer one, whose upper-case key is lowered
  // and whose own account is dropped. The third is 61 seconds ahead, one more than allowed.
  for (const event of [list(now - 1, CEM), list(now, BEN.toUpperCase(), account), list(now + 61, CEM)]) {
    relay.give(event);
  }
  expect([BEN, CEM, account].map(first.follows)).toEqual([true, false, false]);
  relay.end();
  // The end of stored events is handled in a microtask, so the pool closes only after this.
  await clock.pass(0);
  expect(isOpen).toBe(false);

  const second = start();
  await second.ready;
  relay.isAnswering = false;
  second.refresh();
  relay.end();
  await clock.pass(60_000);
  expect([second.follows(BEN), isOpen]).toEqual([true, true]);
  // Refreshing ends the open question before it asks for permission, so the pool closes and the
  // list stays.
  mayAsk = false;
  second.refresh();
  expect([second.follows(BEN), isOpen]).toEqual([true, false]);
});
