import type { Clock } from '../flow/clock.ts';
import type { Filter, NostrEvent } from '../nostr/event.ts';
import type { Transport } from '../nostr/transport.ts';
import type { HeldMessages } from './held-messages.ts';
import type { MessageIntake } from './message-intake.ts';

/** Goes back through what relays still keep of a conversation, a page at a time. */
export type OlderMessages = {
  readonly hasMore: boolean;
  /** Gives how many messages came. */
  load(limit: number): Promise<number>;
};

export type OlderMessagesNeeds = {
  readonly transport: Pick<Transport, 'subscribe'>;
  readonly clock: Clock;
  /** What marks an event of this conversation. */
  readonly filter: () => Filter;
  readonly held: HeldMessages;
  readonly intake: MessageIntake;
  /** Where to begin when the log holds nothing. */
  readonly since: number;
  /** Aborts when the log closes. */
  readonly signal: AbortSignal;
};

/** An empty answer may also mean that no relay was reached, so it counts for a while only. */
const TRUST_EMPTY_ANSWER_MS = 60_000;

export function createOlderMessages(needs: OlderMessagesNeeds): OlderMessages {
  const { transport, clock, filter, held, intake, since, signal } = needs;
  let emptyAnswerAt = Number.NEGATIVE_INFINITY;
  /** How far the last page went, which is further than the log when nothing of its end could be read. */
  let lastPage: { readonly oldestId: string | undefined; readonly to: number } | null = null;

  /** The oldest message is the place to go on from, also after newer ones have pushed others out. */
  function cursor(): number {
    const oldest = held.list[0];
    return lastPage && lastPage.oldestId === oldest?.id ? lastPage.to : (oldest?.sentAt ?? since);
  }

  return {
    get hasMore() {
      return clock.nowMs() - emptyAnswerAt >= TRUST_EMPTY_ANSWER_MS;
    },
    async load(limit) {
      const until = cursor();
      const page = await newestStored(transport, { ...filter(), until, limit }, signal);
      if (signal.aborted) return 0;
      const unseen = page.filter((event) => !intake.hasSeen(event));
      if (unseen.length === 0 && page.length < limit) {
        emptyAnswerAt = clock.nowMs();
        return 0;
      }
      // a page of known events alone is one second with more of them than a page holds
      const to = unseen.length ? Math.min(...page.map((event) => event.created_at)) : until - 1;
      held.grow(unseen.length);
      intake.reachBack(to);
      const taken = unseen.filter((event) => intake.take(event, 'public')).length;
      lastPage = { oldestId: held.list[0]?.id, to };
      return taken;
    },
  };
}

/**
 * The newest events that match, as many as the filter's limit. Each relay gives as many of its own, and one that keeps few
 * reaches further back than the others: what lies beyond the limit has gaps, and is left for the next page.
 */
async function newestStored(
  transport: Pick<Transport, 'subscribe'>,
  filter: Filter & { readonly limit: number },
  signal: AbortSignal,
): Promise<readonly NostrEvent[]> {
  const events: NostrEvent[] = [];
  let stop = () => {};
  await new Promise<void>((resolve) => {
    signal.addEventListener('abort', () => resolve(), { once: true });
    stop = transport.subscribe([filter], (event) => events.push(event), resolve);
  });
  stop();
  return events.sort((a, b) => b.created_at - a.created_at).slice(0, filter.limit);
}
