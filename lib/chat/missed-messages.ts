import type { Filter, NostrEvent } from '../nostr/event.ts';
import type { ConversationContext } from './conversation-context.ts';
import { newestStored } from './stored-page.ts';

/** Relays return only the newest messages of a conversation. This requests older ones that have not arrived here. */
export type MissedMessages = {
  /**
   * Requests everything between these two seconds, when the device is idle and connected. Returns whether all relays that were
   * reached have answered. `filter` selects a part of the conversation.
   */
  fetch(from: number, to: number, filter?: Filter): Promise<boolean>;
  close(): void;
};

type Gap = {
  readonly filter: Filter | undefined;
  readonly from: number;
  to: number;
  isWhole: boolean;
  readonly done: (isWhole: boolean) => void;
};

/** A person who opens a room first wants to read and write in it. */
const QUIET_MS = 1000;
const PAGE = 500;

export function createMissedMessages(
  { transport, clock, streams, signal }: ConversationContext,
  take: (event: NostrEvent) => void,
): MissedMessages {
  const gaps: Gap[] = [];
  let isFetching = false;
  let stopWaiting = () => {};
  const isConnected = () => transport.connected !== false;

  function fetchSoon(): void {
    stopWaiting();
    if (gaps.length > 0 && !isFetching && isConnected()) stopWaiting = clock.later(() => void fetchAll(), QUIET_MS);
  }
  const stopHearing = transport.onConnection?.(fetchSoon);

  async function fetchAll(): Promise<void> {
    isFetching = true;
    for (let gap = gaps[0]; gap && isConnected() && !signal.aborted; gap = gaps[0]) {
      await fetchPage(gap);
      if (gap.to > gap.from) continue;
      gaps.splice(gaps.indexOf(gap), 1);
      gap.done(gap.isWhole);
    }
    isFetching = false;
  }

  async function fetchPage(gap: Gap): Promise<void> {
    const { filter = streams.all(), from, to } = gap;
    const page = await newestStored(transport, { ...filter, since: from, until: to, limit: PAGE }, signal);
    for (const event of page.events) take(event);
    // without a connection there is no answer
    if (!isConnected()) return;
    gap.isWhole &&= page.isWhole;
    // events of one second may fill a page: the next page begins with the same second, unless the page had no other
    gap.to = page.since < to ? page.since : to - 1;
  }

  return {
    fetch(from, to, filter) {
      if (from >= to) return Promise.resolve(true);
      return new Promise((done) => {
        gaps.push({ filter, from, to, isWhole: true, done });
        fetchSoon();
      });
    },
    close() {
      stopWaiting();
      stopHearing?.();
    },
  };
}
