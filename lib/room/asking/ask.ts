import { type Clock, every } from '../../flow/clock.ts';
import { createLife, type Life } from '../../flow/life.ts';
import type { Filter, NostrEvent } from '../../nostr/event.ts';
import type { SubscriptionTerms, Transport } from '../../nostr/transport.ts';

/** How long to wait for an answer from people or devices that may be away or asleep, or behind a relay that forgets. */
export type Patience = {
  readonly clock: Clock;
  readonly timeoutMs: number;
  readonly tooLate: () => Error;
  readonly cancel?: { readonly signal: AbortSignal; readonly error: () => Error } | undefined;
};

/**
 * The wait for an answer. Only its first end counts: later answers are ignored, and everything registered with `onClose` is
 * undone.
 */
export type Wait<Answer> = Pick<Life, 'signal' | 'onClose'> & {
  answer(value: Answer): void;
  fail(error: unknown): void;
  /** Listens until the wait ends. Events may arrive before this returns. */
  subscribe(
    transport: Pick<Transport, 'subscribe'>,
    filters: readonly Filter[],
    onEvent: (event: NostrEvent) => void,
    onStoredEnd?: () => void,
    terms?: SubscriptionTerms,
  ): void;
  /**
   * Publishes the question now and at intervals until the wait ends, or `times` times. A failed attempt is no problem, because
   * the next one may succeed: only a missing answer counts. When `publish` throws directly, no question can be made, and the
   * wait ends.
   */
  send(publish: () => Promise<unknown>, everyMs: number, times?: number): void;
};

/** Waits for one answer. `begin` listens and sends, and all that it starts ends with the wait. */
export function ask<Answer>(patience: Patience, begin: (wait: Wait<Answer>) => void): Promise<Answer> {
  const { clock, timeoutMs, tooLate, cancel } = patience;
  return new Promise((resolve, reject) => {
    const wait = openWait<Answer>(clock, resolve, reject);
    if (cancel) {
      const stop = () => wait.fail(cancel.error());
      if (cancel.signal.aborted) return stop();
      cancel.signal.addEventListener('abort', stop, { signal: wait.signal });
    }
    wait.onClose(clock.later(() => wait.fail(tooLate()), timeoutMs));
    try {
      begin(wait);
    } catch (error) {
      wait.fail(error);
    }
  });
}

function openWait<Answer>(
  clock: Clock,
  resolve: (answer: Answer) => void,
  reject: (error: unknown) => void,
): Wait<Answer> {
  const life = createLife();
  const { signal, onClose } = life;
  const end = (settle: () => void) => {
    if (signal.aborted) return;
    void life.close();
    settle();
  };

  const wait: Wait<Answer> = {
    answer: (value) => end(() => resolve(value)),
    fail: (error) => end(() => reject(error)),
    signal,
    onClose,
    subscribe(transport, filters, onEvent, onStoredEnd, terms) {
      if (signal.aborted) return;
      const unsubscribe = transport.subscribe(
        filters,
        (event) => signal.aborted || onEvent(event),
        () => signal.aborted || onStoredEnd?.(),
        terms,
      );
      onClose(unsubscribe);
    },
    send(publish, everyMs, times = Number.POSITIVE_INFINITY) {
      let sent = 0;
      const sendOnce = () => {
        if (signal.aborted || sent >= times) return;
        sent++;
        try {
          publish().catch(() => {});
        } catch (error) {
          wait.fail(error);
        }
      };
      sendOnce();
      onClose(every(clock, everyMs, sendOnce));
    },
  };
  return wait;
}

/** For questions that replace the one before: skips those that come due while one is still being sent. */
export function oneAtATime(publish: () => Promise<unknown>): () => Promise<unknown> {
  let underWay: Promise<unknown> | null = null;
  return () => {
    underWay ??= publish().finally(() => {
      underWay = null;
    });
    return underWay;
  };
}
