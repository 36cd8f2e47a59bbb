import type { Seconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { ChatStream } from './chat-streams.ts';
import type { ConversationContext } from './conversation-context.ts';
import type { MessageIntake } from './message-intake.ts';
import { newestStored } from './stored-page.ts';

/**
 * Goes back in a conversation page by page: first through this device's archive, then through the events that relays still
 * hold.
 */
export type OlderMessages = {
  readonly hasMore: boolean;
  /** Returns how many messages came. */
  load(limit: number): Promise<number>;
};

export type OlderMessagesNeeds = {
  readonly intake: MessageIntake;
  /** The newest kept events up to that second, newest first. */
  readonly kept: (until: Seconds, limit: number) => Promise<readonly NostrEvent[]>;
  /** Called when relays should be asked for further events between these seconds. */
  readonly checkLater: (from: number, to: number) => void;
  /** Resolves when relays have sent the newest messages of the conversation. */
  readonly enoughToShow: Promise<void>;
};

/** An empty answer may also mean that no relay was reached, so it is trusted only for a while. */
const TRUST_EMPTY_ANSWER_MS = 60_000;

export function createOlderMessages(context: ConversationContext, needs: OlderMessagesNeeds): OlderMessages {
  const { transport, clock, streams, held, since, signal } = context;
  const { intake } = needs;
  let emptyAnswerAt = Number.NEGATIVE_INFINITY;
  /** The key for which relays had nothing older. */
  let emptyUnder: ChatStream | null = null;
  /** How far the last page reached. That is further than the log when its last events could not be read. */
  let lastPage: { readonly oldestId: string | undefined; readonly to: number } | null = null;

  /** The next page begins at the oldest message, also after newer ones have displaced others. */
  function cursor(): number {
    const oldest = held.list[0];
    return lastPage && lastPage.oldestId === oldest?.id ? lastPage.to : (oldest?.sentAt ?? since);
  }

  const unseenOf = (page: readonly NostrEvent[]) => page.filter((event) => !intake.hasSeen(event));

  function take(unseen: readonly NostrEvent[], to: number, source: 'archive' | 'relay'): number {
    held.grow(unseen.length);
    intake.reachBack(to);
    const taken = unseen.filter((event) => intake.take(event, source)).length;
    lastPage = { oldestId: held.list[0]?.id, to };
    return taken;
  }

  /** Null when the archive has nothing older. */
  async function loadKept(limit: number, isOutdated: () => boolean): Promise<number | null> {
    const until = cursor();
    const page = await needs.kept(until, limit);
    if (isOutdated()) return 0;
    const unseen = unseenOf(page);
    if (unseen.length === 0) return null;
    const to = Math.min(...page.map((event) => event.created_at));
    needs.checkLater(to, until);
    return take(unseen, to, 'archive');
  }

  async function loadStored(limit: number, isOutdated: () => boolean): Promise<number> {
    await needs.enoughToShow;
    const until = cursor();
    const asked = streams.current;
    const filter = { ...streams.all(), until, limit };
    const { events: page } = await newestStored(transport, filter, signal, { mostAreEnough: true });
    if (isOutdated()) return 0;
    const unseen = unseenOf(page);
    if (unseen.length === 0 && page.length < limit) {
      emptyAnswerAt = clock.nowMs();
      emptyUnder = asked;
      return 0;
    }
    // a page with only known events means that one second has more of them than fit on a page
    return take(unseen, unseen.length ? Math.min(...page.map((event) => event.created_at)) : until - 1, 'relay');
  }

  async function load(limit: number): Promise<number> {
    const { epoch } = streams.current;
    const isOutdated = () => signal.aborted || streams.current.epoch !== epoch;
    const count = (await loadKept(limit, isOutdated)) ?? (await loadStored(limit, isOutdated));
    // a page that was asked for under the room's last key lacks what was said under the present one
    return count === 0 && !signal.aborted && isOutdated() ? load(limit) : count;
  }

  return {
    get hasMore() {
      return emptyUnder !== streams.current || clock.nowMs() - emptyAnswerAt >= TRUST_EMPTY_ANSWER_MS;
    },
    load,
  };
}
