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
  /** Other threads that may check events while these wait for `verify`. */
  readonly checksAhead?: ChecksAhead | undefined;
  readonly inSlices: InSlices;
};

export type OneTimeAnswer = {
  /** The checked events, each once, in the order in which they came. */
  readonly events: readonly NostrEvent[];
  /** How the request ended: all stored events came, the relay closed it, more events came than wanted, or the time limit passed. */
  readonly end: 'complete' | 'closed' | 'full' | 'silent';
  /** Present when some of the events failed the check. */
  readonly sent?: Sent;
};

/** The events that a relay sent, valid or not. */
export type Sent = { readonly count: number; readonly oldest: number };

export type OneTimeOptions = {
  readonly mostEvents?: number | undefined;
  /** The relay's queue of requests. Without it the request is sent at once. */
  readonly turns?: Turns;
  readonly urgency?: Urgency;
  /** Each event starts the time limit anew, for long answers. */
  readonly isPatient?: boolean | undefined;
  /** Aborts when the caller no longer wants the answer. */
  readonly signal?: AbortSignal | undefined;
};

/** A patient request waits at most this many times its time limit in all. */
const MOST_WAITS = 10;

/** One request to one relay for the events that it holds now. The promise never rejects. */
export function askOnce(
  client: RelayClient,
  filters: readonly Filter[],
  waitMs: number,
  { clock, verify, checksAhead, inSlices }: OneTimeNeeds,
  options: OneTimeOptions = {},
): Promise<OneTimeAnswer> {
  const { mostEvents = Number.POSITIVE_INFINITY, turns = AT_ONCE, urgency = 'awaited', isPatient, signal } = options;
  return new Promise((resolve) => {
    const events = new Map<string, NostrEvent>();
    const startedAt = clock.steadyMs();
    let heardAt = startedAt;
    let count = 0;
    let oldest = Number.POSITIVE_INFINITY;
    let hasRefused = false;
    let ended = false;
    let endRequest = () => {};
    const finish = (end: OneTimeAnswer['end']) => {
      if (ended) return;
      ended = true;
      stopWaiting();
      signal?.removeEventListener('abort', giveUp);
      turns.end(question, end === 'complete');
      endRequest();
      resolve({ events: [...events.values()], end, ...(hasRefused && { sent: { count, oldest } }) });
    };
    const giveUp = () => finish('silent');
    const look = () => {
      const left = Math.min(heardAt + waitMs, startedAt + waitMs * MOST_WAITS) - clock.steadyMs();
      if (isPatient && left > 0) stopWaiting = clock.later(look, left);
      else giveUp();
    };
    let stopWaiting = clock.later(look, waitMs);
    const ask = () => {
      endRequest = client.request(filters, {
        onEvent: (event) => {
          heardAt = clock.steadyMs();
          count += 1;
          oldest = Math.min(oldest, event.created_at);
          inSlices(
            () => {
              if (ended || events.has(event.id)) return;
              if (!verify(event)) hasRefused = true;
              else if (events.size >= mostEvents) finish('full');
              else events.set(event.id, event);
            },
            (waiting) => checksAhead?.add(event, waiting),
          );
        },
        onStoredEnd: () => inSlices(() => finish('complete')), // after the events that still wait
        onClosed: () => inSlices(() => finish('closed')),
      });
    };
    const question = { urgency: () => urgency, ask };
    signal?.addEventListener('abort', giveUp);
    if (signal?.aborted) giveUp();
    else turns.take(question);
  });
}
