import type { Clock } from '../flow/clock.ts';
import type { ChecksAhead } from './checks-ahead.ts';
import type { Filter, NostrEvent } from './event.ts';
import type { EventCheck } from './event-verifier.ts';
import type { RelayClient } from './relay-client.ts';
import { AT_ONCE, type Turns, type Urgency } from './relay-turns.ts';
import type { InSlices } from './slices.ts';

export type OneTimeNeeds = {
  readonly clock: Clock;
  readonly verify: EventCheck;
  /** Other threads, which may check events that wait for `verify`. */
  readonly checksAhead?: ChecksAhead | undefined;
  readonly inSlices: InSlices;
};

export type OneTimeAnswer = {
  /** Checked, and each once, in the order in which they came. */
  readonly events: readonly NostrEvent[];
  /** How it ended: with everything that is stored, by the relay, with more events than wanted, or by time. */
  readonly end: 'complete' | 'closed' | 'full' | 'silent';
};

export type OneTimeOptions = {
  readonly mostEvents?: number | undefined;
  /** Of the relay. Without them the question does not wait for its turn. */
  readonly turns?: Turns;
  readonly urgency?: Urgency;
};

/** One question to one relay, for what it holds now. Never fails. */
export function askOnce(
  client: RelayClient,
  filters: readonly Filter[],
  waitMs: number,
  { clock, verify, checksAhead, inSlices }: OneTimeNeeds,
  { mostEvents = Number.POSITIVE_INFINITY, turns = AT_ONCE, urgency = 'awaited' }: OneTimeOptions = {},
): Promise<OneTimeAnswer> {
  return new Promise((resolve) => {
    const events = new Map<string, NostrEvent>();
    let ended = false;
    let endRequest = () => {};
    const finish = (end: OneTimeAnswer['end']) => {
      if (ended) return;
      ended = true;
      stopWaiting();
      turns.end(question, end === 'complete');
      endRequest();
      resolve({ events: [...events.values()], end });
    };
    const stopWaiting = clock.later(() => finish('silent'), waitMs);
    const ask = () => {
      endRequest = client.request(filters, {
        onEvent: (event) =>
          inSlices(
            () => {
              if (ended || events.has(event.id) || !verify(event)) return;
              if (events.size >= mostEvents) finish('full');
              else events.set(event.id, event);
            },
            (waiting) => checksAhead?.add(event, waiting),
          ),
        onStoredEnd: () => inSlices(() => finish('complete')), // behind the events that still wait
        onClosed: () => inSlices(() => finish('closed')),
      });
    };
    const question = { urgency: () => urgency, ask };
    turns.take(question);
  });
}
