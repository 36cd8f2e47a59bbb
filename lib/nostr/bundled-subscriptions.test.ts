/*
 * Checks that many readers share one subscription at a relay held in memory. A counter around the
 * transport tells how many subscriptions were opened and how many are still open, while each
 * reader logs its events and the end of the stored ones in one list. The bundle asks in a
 * microtask, so a test must settle the clock before it looks at the counts.
 */
import { expect, test, vi } from 'vitest';
import { countSubscriptions } from '../../testing/counted-subscriptions.ts';
import { createFakeClock } from '../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../testing/memory-relay.ts';
import { bundleSubscriptions } from './bundled-subscriptions.ts';
import { signEvent } from './event.ts';
import type { Transport } from './transport.ts';

/** A relay that counts how many subscriptions were opened, and how many are open. */
function countingRelay() {
  const clock = createFakeClock();
  const { transport, count } = countSubscriptions(createMemoryRelay().connect());
  // Publishes and then settles, so a renewal that was due has also happened when this resolves.
  // The time is always 100, which the filters with `until` and `limit` rely on.
  const say = async (kind: number, content: string) => {
    await transport.publish(signEvent({ kind, created_at: 100, tags: [], content }, new Uint8Array(32).fill(1)));
    await clock.pass(0);
  };
  return {
    ...bundleSubscriptions(transport),
    settle: () => clock.pass(0),
    count,
    say,
  };
}

/** A reader of events of one kind. */
function createReader(subscribe: Transport['subscribe'], kind: number) {
  const heard: string[] = [];
  // Logged among the events, so that the order of stored events, end and new events can be
  // compared.
  const onStoredEnd = vi.fn(() => void heard.push('end'));
  const end = subscribe([{ kinds: [kind] }], ({ content }) => heard.push(content), onStoredEnd);
  return { heard, end };
}

test('readers who subscribe together share one subscription, and each gets only the events of its own request', async () => {
  const { subscribe, settle, count, say } = countingRelay();
  await say(1, 'old');
  const [ones, twos] = [createReader(subscribe, 1), createReader(subscribe, 2)];
  await settle();
  await say(2, 'new');
  expect([ones.heard, twos.heard, count]).toEqual([['old', 'end'], ['end', 'new'], { opened: 1, open: 1 }]);

  // The shared request still covers kind 1 after this. The bundle itself drops the event for the
  // reader who left, without a new request.
  ones.end();
  await say(1, 'unheard');
  await say(2, 'newer');
  expect([ones.heard, twos.heard, count.opened]).toEqual([['old', 'end'], ['end', 'new', 'newer'], 1]);
  twos.end();
  await settle();
  expect(count).toEqual({ opened: 1, open: 0 });
});

test('readers who change together cause one new request, and readers who stay miss nothing', async () => {
  const { subscribe, settle, count, say } = countingRelay();
  const [stays, ...leave] = [1, 2, 3].map((kind) => createReader(subscribe, kind));
  await settle();
  // Leaving causes no request while another reader remains; the two who join below do.
  for (const { end } of leave) end();
  const [fours, fives] = [createReader(subscribe, 4), createReader(subscribe, 5)];
  await say(1, 'meanwhile');
  await say(5, 'new');
  expect(count).toEqual({ opened: 2, open: 1 });
  // A set, because the renewed subscription delivers the stored events and their end again. Only a
  // loss would matter here.
  expect(new Set(stays?.heard)).toEqual(new Set(['end', 'meanwhile']));
  expect([fours.heard, fives.heard]).toEqual([['end'], ['end', 'new']]);
});

test('a request for the past alone does not repeat the others', async () => {
  const { subscribe, settle, count, say } = countingRelay();
  await say(1, 'old');
  const reader = createReader(subscribe, 1);
  await settle();
  const page = vi.fn();
  // Its only filter has an `until`, so it bypasses the bundle: a second subscription opens and
  // ends, and the first stays untouched.
  const end = subscribe([{ kinds: [1], until: 100, limit: 1 }], page);
  await settle();
  end();
  expect([page.mock.calls.length, reader.heard, count]).toEqual([1, ['old', 'end'], { opened: 2, open: 1 }]);
});

test('the request waits for expected readers, and each gets the events of its own request', async () => {
  const relay = countingRelay();
  await relay.say(2, 'old');
  const ones = createReader(relay.subscribe, 1);
  let ask = () => {};
  const asked = new Promise<void>((resolve) => {
    ask = resolve;
  });
  const onStoredEnd = vi.fn();
  // Announced in the same turn as the first reader, before the microtask that would ask for that
  // reader alone.
  relay.expect?.(
    asked.then(
      () =>
        void relay.subscribe(
          [
            { kinds: [2], limit: 1 },
            { kinds: [3], since: 5 },
          ],
          () => {},
          onStoredEnd,
        ),
    ),
  );
  await relay.settle();
  expect([ones.heard, relay.count.opened]).toEqual([[], 0]);
  ask();
  await relay.settle();
  expect([ones.heard, relay.count.opened]).toEqual([['end'], 1]);
  // The bundle asks with three filters, one from the first reader and two from this one. Its share
  // is the slice from 1 to 3, not the whole list.
  expect(onStoredEnd.mock.calls).toEqual([[[100, 5]]]);
});

test('readers whose connection was closed before it was asked hear nothing, without an error', async () => {
  const ask = vi.fn(() => {
    throw new Error('pool is closed');
  });
  const transport = { closed: false, publish: async () => {}, subscribe: ask };
  const bundle = bundleSubscriptions(transport);
  const { heard, end } = createReader(bundle.subscribe, 1);
  bundle.expect?.(Promise.resolve());
  // The request is already due but has not run, so the bundle must look at `closed` when it asks,
  // not when readers subscribe.
  transport.closed = true;
  await createFakeClock().pass(0);
  // The last reader leaving makes a request due once more, which must also stop at the closed
  // transport.
  end();
  await createFakeClock().pass(0);
  expect([heard, ask.mock.calls]).toEqual([[], []]);
});
