import { expect, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { Publication } from '../ports.ts';
import { createRelayPace } from './budget.ts';
import { deliver, type Parcel } from './deliver.ts';
import {
  type Deliveries,
  deliveryOf,
  NOTHING_SENT,
  noteAnswer,
  noteLost,
  noteSending,
  refusesForGood,
  waitFor,
} from './deliveries.ts';

const [A, B] = ['a', 'b'];
const REFUSED: Publication = { status: 'refused', retryable: false, reason: 'x'.repeat(500) };

/** Relays that take what the test lets them, and an owner who keeps what became of it. */
function createDelivery(answer: (relay: string, key: string) => Publication['status'] | Promise<never>) {
  const clock = createFakeClock();
  const sent: string[] = [];
  let kept: Deliveries = NOTHING_SENT;
  const needs = {
    clock,
    pace: createRelayPace(clock),
    signal: new AbortController().signal,
    relays: {
      async publish(relay: string, { id }: NostrEvent): Promise<Publication> {
        expect(deliveryOf(kept, id).possiblyPublishedTo).toContain(relay);
        sent.push(`${id} to ${relay}`);
        const status = await answer(relay, id);
        return status === 'refused' ? REFUSED : { status };
      },
    },
  };
  const owner = {
    async authorise(key: string, relay: string) {
      const wait = waitFor(kept, relay, clock.nowMs());
      if (wait > 0) return { wait };
      kept = noteSending(kept, key, relay);
      return { event: { id: key } as NostrEvent };
    },
    async record(key: string, relay: string, given: Publication) {
      kept = noteAnswer(kept, key, relay, given, clock.nowMs());
    },
  };
  const run = (...parcels: readonly Omit<Parcel, 'returnedBy'>[]) => {
    const returned = ({ key }: Pick<Parcel, 'key'>) => deliveryOf(kept, key).returnedBy;
    return deliver(
      parcels.map((parcel) => ({ ...parcel, returnedBy: returned(parcel) })),
      [A, B],
      owner,
      needs,
    );
  };
  return { clock, sent, run };
}

test('each relay gets what it lacks, and nothing before what has to come first', async () => {
  let refuses = true;
  const { clock, sent, run } = createDelivery((relay) => (relay === B && refuses ? 'refused' : 'returned'));
  const parcels = [
    { key: 'record' },
    { key: 'rekey', after: { key: 'record', from: 'same' } },
    { key: 'note', after: { key: 'record', from: 'any' } },
  ] as const;
  expect(await run(...parcels)).toBe(2_000);
  expect(sent.toSorted()).toEqual(['note to a', 'record to a', 'record to b', 'rekey to a']);

  refuses = false;
  await clock.pass(2_000);
  expect(await run(...parcels)).toBeNull();
  expect(sent.slice(4)).toEqual(['record to b', 'rekey to b', 'note to b']);
  await run(...parcels);
  expect(sent).toHaveLength(7);
});

test('an event that can wait leaves edits their share of what relays take', async () => {
  const { clock, sent, run } = createDelivery(() => 'returned');
  const running = run({ key: 'snapshot/0', canWait: true }, { key: 'snapshot/1', canWait: true });
  await clock.pass(0);
  expect(sent).toEqual(['snapshot/0 to a', 'snapshot/0 to b']);
  await clock.pass(2_000);
  await running;
  expect(sent).toHaveLength(4);
});

test('a relay that refuses an event for good, or loses it, is asked less and less often', () => {
  let kept = noteSending(NOTHING_SENT, 'record', A);
  const pauses = [1, 2, 3, 4].map(() => {
    kept = noteAnswer(kept, 'record', A, REFUSED, 0);
    return waitFor(kept, A, 0);
  });
  expect(pauses).toEqual([2_000, 4_000, 3_600_000, 3_600_000]);
  expect(refusesForGood(deliveryOf(kept, 'record'), A)).toBe(true);
  expect(deliveryOf(kept, 'record').refusedBy).toEqual([
    { relay: A, retryable: false, reason: 'x'.repeat(200), count: 4 },
  ]);

  const losses = [1, 2, 3].map(() => {
    kept = noteAnswer(kept, 'record', A, { status: 'returned' }, 0);
    expect(waitFor(kept, A, 0)).toBe(0);
    kept = noteLost(kept, 'record', [A, B], 0);
    return waitFor(kept, A, 0);
  });
  expect(losses).toEqual([2_000, 4_000, 8_000]);
  expect(deliveryOf(kept, 'record').returnedBy).toEqual([]);
});
