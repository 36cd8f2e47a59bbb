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
  /** Given when some of what came failed the check. */
  readonly sent?: Sent;
};

/** What a relay sent, right or wrong. */
export type Sent = { readonly count: number; readonly oldest: number };

export type OneTimeOptions = {
  readonly mostEvents?: number | undefined;
  /** Of the relay. Without them the question does not wait for its turn. */
  readonly turns?: Turns;
  readonly urgency?: Urgency;
  /** The wait begins anew with each event that comes, for answers that are long. */
  readonly isPatient?: boolean | undefined;
  /** Nobody wants to know any more. */
  readonly signal?: AbortSignal | undefined;
};

/** In all, a patient question waits so many times as long. */
const MOST_WAITS = 10;

/** One question to one relay, for what it holds now. Never fails. */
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
        onStoredEnd: () => inSlices(() => finish('complete')), // behind the events that still wait
        onClosed: () => inSlices(() => finish('closed')),
      });
    };
    const question = { urgency: () => urgency, ask };
    signal?.addEventListener('abort', giveUp);
    if (signal?.aborted) giveUp();
    else turns.take(question);
  });
}
