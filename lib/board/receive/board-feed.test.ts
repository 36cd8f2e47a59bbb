import { expect, test, vi } from 'vitest';
import type { Filter, NostrEvent } from '../../nostr/event.ts';
import type { BoardRelays } from '../ports.ts';
import type { WholeRow } from '../store/received-rows.ts';
import type { SignedRow } from '../store/sent-rows.ts';
import { NOW } from '../wire/wire-fixture.ts';
import { startBoardFeed } from './board-feed.ts';
import { createOther, createReceiving, RELAY } from './receive-fixture.ts';

vi.mock('../../crypto/nostr-keys.ts', () => import('../../../testing/quick-crypto.ts'));
vi.mock('../../crypto/nip44.ts', () => import('../../../testing/quick-crypto.ts'));

/** Long enough after all members have come to the board. */
const TODAY = NOW + 30 * 60 * 60;

/** One relay, whose line the test opens and closes. */
function createRelay() {
  const held: NostrEvent[] = [];
  const asked: Filter[] = [];
  let hear: Parameters<BoardRelays['live']>[1] | null = null;
  return {
    asked,
    held,
    line: (isOpen: boolean) => hear?.line(RELAY, isOpen),
    send(event: NostrEvent) {
      held.push(event);
      hear?.event(event, RELAY);
    },
    relays: {
      live(_filters, listener) {
        hear = listener;
        listener.line(RELAY, true);
        return () => {
          hear = null;
        };
      },
      storedAt: () => async (filters, onEvent) => {
        asked.push(...filters);
        const since = filters[0]?.since ?? 0;
        for (const event of held.toReversed()) if (event.created_at >= since) onEvent(event, RELAY);
        return { queried: [RELAY], eosed: [RELAY], unavailable: [] };
      },
    } satisfies Pick<BoardRelays, 'live' | 'storedAt'>,
  };
}

async function createFeed(relay = createRelay()) {
  const ann = await createReceiving();
  await ann.clock.pass((TODAY - NOW) * 1000);
  const feed = startBoardFeed({ ...ann.needs, relays: relay.relays, person: ann.member.person });
  return { ann, feed, relay };
}

test('a feed reads what a relay holds, hears what comes, and asks again only after a gap', async () => {
  const ben = await createOther(21);
  const relay = createRelay();
  relay.held.push(ben.write('a', 1, TODAY - 50), ben.write('b', 1, TODAY - 40));
  const { ann, feed } = await createFeed(relay);
  expect(await feed.catchUp()).toEqual([RELAY]);
  expect(await ann.meta()).toEqual({ a: 1, b: 1 });

  relay.send(ben.write('c', 1, TODAY));
  await expect.poll(ann.meta).toEqual({ a: 1, b: 1, c: 1 });
  await feed.catchUp();
  expect(relay.asked).toHaveLength(1);

  await ann.clock.pass(60_000);
  await expect.poll(() => ann.rows((rows) => rows.all('cursors'))).toMatchObject([{ highWater: TODAY }]);
  relay.line(false);
  expect(feed.isCaughtUp(RELAY)).toBe(false);
  relay.held.push(ben.write('d', 1, TODAY));
  relay.line(true);
  expect(await feed.catchUp()).toEqual([RELAY]);
  expect(await ann.meta()).toMatchObject({ d: 1 });
  expect(relay.asked).toMatchObject([{}, { since: TODAY - 25 * 60 * 60 }]);
});

test('a member can write at once while a night’s changes come in', async () => {
  const ben = await createOther(21);
  const relay = createRelay();
  relay.held.push(...Array.from({ length: 500 }, (_, index) => ben.write(`key ${index}`, index, TODAY - 500 + index)));
  const { ann, feed } = await createFeed(relay);
  const countTaken = () => ann.rows((rows) => rows.count('docUpdates'));
  await expect.poll(countTaken).toBeGreaterThan(5);
  const before = await countTaken();
  await ann.session.dispatch({ type: 'setName', name: 'Typed meanwhile' });
  expect((await countTaken()) - before).toBeLessThan(5);
  await ann.session.close();

  const again = await ann.open();
  expect(again.snapshot().name).toBe('Typed meanwhile');
  await again.close();
  expect(feed.isCaughtUp(RELAY)).toBe(false);
});

test('a feed asks again for edits for which it had no room', async () => {
  const ben = await createOther(21);
  const carl = await createOther(31);
  const relay = createRelay();
  const [missing, ...others] = Array.from({ length: 600 }, (_, index) =>
    ben.write(`key ${index}`, index, TODAY - 900 + index),
  );
  relay.held.push(...others, carl.write('name', 'Tea', TODAY));
  const { ann, feed } = await createFeed(relay);
  await feed.catchUp();
  expect(await ann.meta()).toEqual({ name: 'Tea' });
  expect(await ann.rows((rows) => rows.count('inbox'))).toBe(512);

  relay.send(missing as NostrEvent);
  await expect.poll(async () => Object.keys(await ann.meta()).length).toBe(601);
});

test('a feed reports when relays have edits that this device has lost', async () => {
  const self = await createOther(1, { deviceByte: 2 });
  const relay = createRelay();
  relay.held.push(self.write('name', 'Tea'));
  const { feed } = await createFeed(relay);
  await expect(feed.catchUp()).rejects.toThrow('own-clock repair');
});

test('a feed learns from live events how far members’ clocks are off', async () => {
  const ben = await createOther(21);
  const { ann, feed, relay } = await createFeed();
  await feed.catchUp();
  const self = { source: ann.member.person, offsetSeconds: 0 };
  relay.send(ben.write('a', 1, TODAY - 7200));
  await expect.poll(ann.meta).toEqual({ a: 1 });
  expect(feed.clockSamples()).toEqual([self]);

  await ann.clock.pass(150_000);
  relay.send(ben.write('b', 1, TODAY - 7050));
  relay.send(ben.write('c', 1, TODAY + 86_400));
  await expect.poll(feed.clockSamples).toEqual([self, { source: ben.member.person, offsetSeconds: 86_400 - 150 }]);
  await ann.clock.pass(601_000);
  expect(feed.clockSamples()).toEqual([self]);
});

test('a feed misses nothing after the clock was ahead for a while', async () => {
  const ben = await createOther(21);
  const { ann, feed, relay } = await createFeed();
  await feed.catchUp();
  const aheadMs = 20 * 24 * 60 * 60 * 1000;
  ann.clock.setBack(-aheadMs);
  const date = TODAY + aheadMs / 1000;
  relay.send(ben.write('a', 1, date));
  await expect.poll(ann.meta).toEqual({ a: 1 });
  await ann.clock.pass(60_000);
  await expect.poll(() => ann.rows((rows) => rows.all('cursors'))).toMatchObject([{ highWater: date }]);
  relay.line(false);
  relay.held.push(ben.write('b', 1, TODAY));
  relay.line(true);
  await feed.catchUp();
  expect(await ann.meta()).toEqual({ a: 1 });
  ann.clock.setBack(aheadMs);
  await ann.clock.pass(60_000);
  await expect.poll(ann.meta).toEqual({ a: 1, b: 1 });
});

test('an edit is taken that an earlier version refused, since it had been signed twice', async () => {
  const ann = await createReceiving();
  const ben = await createOther(21);
  ben.board.meta.set('text', 'x'.repeat(30_000));
  const events = ben.sign(ben.board.edits[0] as Uint8Array);
  for (const event of events) await ann.receive(event);
  const [whole] = await ann.rows((rows) => rows.all('receiverWholes'));
  await ann.session.close();
  const refuse = (reason?: string) =>
    ann.rows(async (rows) => {
      await rows.deleteAll('docUpdates');
      await rows.deleteAll('seen');
      for (const row of await rows.all('signed')) await rows.put('signed', { ...row, status: 'refused' } as SignedRow);
      if (reason) await rows.put('receiverWholes', { ...(whole as WholeRow), reason });
      else await rows.deleteAll('receiverWholes');
    });
  const relay = createRelay();
  relay.held.push(...events);

  await refuse('multipart index repeats with different signed bytes');
  const first = await ann.open();
  await startBoardFeed({ session: first, clock: ann.clock, relays: relay.relays, person: ann.member.person }).catchUp();
  expect(await first.turn([], async ({ doc }) => doc.getMap('meta').size)).toBe(1);
  await first.close();

  // after a week, only the parts are still refused
  await refuse();
  const second = await ann.open();
  const feed = startBoardFeed({ session: second, clock: ann.clock, relays: relay.relays, person: ann.member.person });
  await feed.catchUp({ full: true });
  expect(await second.turn([], async ({ doc }) => doc.getMap('meta').size)).toBe(1);
  await second.close();
});
