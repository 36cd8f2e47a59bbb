import type { Clock } from '../flow/clock.ts';
import type { Filter, NostrEvent } from '../nostr/event.ts';
import type { Transport } from '../nostr/transport.ts';
import { newestStored } from './stored-page.ts';

/** Relays give only the newest of a conversation. This asks them for what lies further back and has not arrived here. */
export type MissedMessages = {
  /** Everything between these two seconds, when there is a quiet moment and a connection. */
  fetch(from: number, to: number): void;
  close(): void;
};

export type MissedMessagesNeeds = {
  readonly transport: Pick<Transport, 'subscribe' | 'connected' | 'onConnection'>;
  readonly clock: Clock;
  /** What marks an event of this conversation. */
  readonly filter: () => Filter;
  readonly take: (event: NostrEvent) => void;
  /** Aborts when the log closes. */
  readonly signal: AbortSignal;
};

type Span = { readonly from: number; readonly to: number };

/** Whoever opens a room first wants to read and write in it. */
const QUIET_MS = 1000;
const PAGE = 500;

export function createMissedMessages(needs: MissedMessagesNeeds): MissedMessages {
  const { transport, clock, filter, take, signal } = needs;
  const spans: Span[] = [];
  let isFetching = false;
  let stopWaiting = () => {};
  const isConnected = () => transport.connected !== false;

  function fetchSoon(): void {
    stopWaiting();
    if (spans.length > 0 && !isFetching && isConnected()) stopWaiting = clock.later(() => void fetchAll(), QUIET_MS);
  }
  const stopHearing = transport.onConnection?.(fetchSoon);

  async function fetchAll(): Promise<void> {
    isFetching = true;
    for (let span = spans[0]; span && isConnected() && !signal.aborted; span = spans[0]) {
      const rest = await fetchPage(span);
      // without a connection nobody has answered
      if (isConnected()) spans.splice(spans.indexOf(span), 1, ...rest);
    }
    isFetching = false;
  }

  /** Gives what remains of the span. */
  async function fetchPage({ from, to }: Span): Promise<readonly Span[]> {
    const page = await newestStored(transport, { ...filter(), since: from, until: to, limit: PAGE }, signal);
    for (const event of page) take(event);
    const oldest = page.at(-1)?.created_at;
    if (oldest === undefined || oldest <= from) return [];
    // events of one second may fill a page: the next one begins with the same second unless it is all that came
    return [{ from, to: oldest < to ? oldest : to - 1 }];
  }

  return {
    fetch(from, to) {
      if (from >= to) return;
      spans.push({ from, to });
      fetchSoon();
    },
    close() {
      stopWaiting();
      stopHearing?.();
    },
  };
}
