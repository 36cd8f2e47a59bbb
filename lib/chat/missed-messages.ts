import type { Filter, NostrEvent } from '../nostr/event.ts';
import type { ConversationContext } from './conversation-context.ts';
import { newestStored } from './stored-page.ts';

/** Relays give only the newest of a conversation. This asks them for what lies further back and has not arrived here. */
export type MissedMessages = {
  /**
   * Everything between these two seconds, when there is a quiet moment and a connection. Gives whether all relays that were
   * reached have answered. `filter` is for a part of the conversation.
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

/** Whoever opens a room first wants to read and write in it. */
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
    // without a connection nobody has answered
    if (!isConnected()) return;
    gap.isWhole &&= page.isWhole;
    // events of one second may fill a page: the next one begins with the same second unless it is all that came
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
