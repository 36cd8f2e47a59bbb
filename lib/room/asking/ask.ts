import { type Clock, every } from '../../flow/clock.ts';
import type { Filter, NostrEvent } from '../../nostr/event.ts';
import type { Transport } from '../../nostr/transport.ts';

/** How long a question to people or devices stands that may be away, asleep or behind a relay that forgets. */
export type Patience = {
  readonly clock: Clock;
  readonly timeoutMs: number;
  readonly tooLate: () => Error;
  readonly cancel?: { readonly signal: AbortSignal; readonly error: () => Error } | undefined;
};

/** The wait for the answer. Its first end counts: whatever comes later changes nothing. */
export type Wait<Answer> = {
  answer(value: Answer): void;
  fail(error: unknown): void;
  /** Listens until the end. Events may come before this returns. */
  subscribe(
    transport: Pick<Transport, 'subscribe'>,
    filters: readonly Filter[],
    onEvent: (event: NostrEvent) => void,
    onStoredEnd?: () => void,
  ): void;
  /**
   * Publishes the question now and again until the end, or so many times. When that fails, the next one may get through: only
   * a missing answer counts. What is thrown instead of a promise means that there can be no question, and ends the wait.
   */
  send(publish: () => Promise<unknown>, everyMs: number, times?: number): void;
  /** Says what to undo at the end. Undone at once when that has come already. */
  onEnd(undo: () => void): void;
};

/** Waits for one answer. `begin` listens and sends; everything that it begins ends with the wait. */
export function ask<Answer>(patience: Patience, begin: (wait: Wait<Answer>) => void): Promise<Answer> {
  const { clock, timeoutMs, tooLate, cancel } = patience;
  return new Promise((resolve, reject) => {
    const wait = openWait<Answer>(clock, resolve, reject);
    if (cancel) {
      const stop = () => wait.fail(cancel.error());
      if (cancel.signal.aborted) return stop();
      cancel.signal.addEventListener('abort', stop);
      wait.onEnd(() => cancel.signal.removeEventListener('abort', stop));
    }
    wait.onEnd(clock.later(() => wait.fail(tooLate()), timeoutMs));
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
  let over = false;
  const undos: (() => void)[] = [];
  const end = (settle: () => void) => {
    if (over) return;
    over = true;
    for (const undo of undos.splice(0).reverse()) undo();
    settle();
  };

  const wait: Wait<Answer> = {
    answer: (value) => end(() => resolve(value)),
    fail: (error) => end(() => reject(error)),
    onEnd: (undo) => (over ? undo() : void undos.push(undo)),
    subscribe(transport, filters, onEvent, onStoredEnd) {
      if (over) return;
      const unsubscribe = transport.subscribe(
        filters,
        (event) => over || onEvent(event),
        () => over || onStoredEnd?.(),
      );
      wait.onEnd(unsubscribe);
    },
    send(publish, everyMs, times = Number.POSITIVE_INFINITY) {
      let sent = 0;
      const sendOnce = () => {
        if (over || sent >= times) return;
        sent++;
        try {
          publish().catch(() => {});
        } catch (error) {
          wait.fail(error);
        }
      };
      sendOnce();
      wait.onEnd(every(clock, everyMs, sendOnce));
    },
  };
  return wait;
}

/** For questions of which each takes the place of the one before: leaves out those that come due while one is on its way. */
export function oneAtATime(publish: () => Promise<unknown>): () => Promise<unknown> {
  let underWay: Promise<unknown> | null = null;
  return () => {
    underWay ??= publish().finally(() => {
      underWay = null;
    });
    return underWay;
  };
}
