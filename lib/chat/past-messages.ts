import { nowSeconds, type Seconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { createSlices } from '../nostr/slices.ts';
import type { ConversationContext } from './conversation-context.ts';
import { type ChatMessage, compareMessages } from './message.ts';
import type { EventSource } from './message-intake.ts';
import { newestStored, type StoredPage } from './stored-page.ts';

/** A part of a conversation that was read for a search, and is not in the log. */
export type PastPage = {
  /** In order of time. The first ones of the page before may be among them. */
  readonly messages: readonly ChatMessage[];
  /** The page has everything since then that was found. */
  readonly since: Seconds;
  /** They come from this device alone. */
  readonly isKept: boolean;
  /** A relay is away that may have more of it. */
  readonly mayLackSome: boolean;
  /** Where the next page begins. Null when there is nothing older. */
  readonly next: Seconds | null;
};

export type PastNeeds = {
  /** The newest kept events up to that second, newest first. */
  kept(until: Seconds, limit: number): Promise<readonly NostrEvent[]>;
  /** Whether the archive is known to have everything since then. */
  isWhole(since: Seconds): boolean;
  /** The message as the log would show it. */
  show(event: NostrEvent, source: EventSource): ChatMessage | null;
};

const PAGE = 500;

/**
 * Goes back from a second, first through this device's archive, then through what relays still hold. Where the archive may have gaps,
 * because the device was away for long, relays are asked as well.
 */
export function createPastReader({ transport, clock, streams, held, signal }: ConversationContext, needs: PastNeeds) {
  const inSlices = createSlices(clock);

  async function open(events: readonly NostrEvent[], source: EventSource): Promise<readonly ChatMessage[]> {
    const messages: ChatMessage[] = [];
    for (const event of events) {
      inSlices(() => {
        const message = signal.aborted ? null : needs.show(event, source);
        if (message) messages.push(message);
      });
    }
    await new Promise<void>((resolve) => inSlices(resolve));
    return messages.sort(compareMessages);
  }

  // a page begins with the second in which the one before ended, unless that one had no other
  const before = (since: Seconds, until: Seconds) => (since < until ? since : until - 1);

  /** Null when none could be asked. */
  async function askRelays(until: Seconds): Promise<StoredPage | null> {
    const filter = { ...streams.all(), until, limit: PAGE };
    const page = await newestStored(transport, filter, signal, { mostAreEnough: true });
    return signal.aborted || transport.connected === false ? null : page;
  }

  return async function readPast(until = held.list[0]?.sentAt ?? nowSeconds(clock)): Promise<PastPage> {
    const kept = await needs.kept(until, PAGE);
    const keptSince = kept.at(-1)?.created_at ?? until;
    // relays may have more of the second with which the archive ends
    const hasKept = keptSince < until || kept.length === PAGE;
    const isWhole = hasKept && needs.isWhole(keptSince);
    const given = isWhole ? null : await askRelays(until);
    if (!given) {
      if (!hasKept) throw new Error('No relay could be asked for older messages.');
      const messages = await open(kept, 'archive');
      return { messages, since: keptSince, isKept: true, mayLackSome: !isWhole, next: before(keptSince, until) };
    }
    const mayLackSome = !given.isFromAll;
    if (!hasKept && given.events.length === 0) {
      return { messages: [], since: until, isKept: false, mayLackSome, next: null };
    }

    // the part for which both the archive and the relays have given everything
    const since = hasKept ? Math.max(keptSince, given.since) : given.since;
    const isInPage = (event: NostrEvent) => event.created_at >= since;
    const ids = new Set(kept.map(({ id }) => id));
    const missed = given.events.filter((event) => isInPage(event) && !ids.has(event.id));
    const messages = [...(await open(kept.filter(isInPage), 'archive')), ...(await open(missed, 'relay'))];
    // zero: relays have given all that they have
    const next = since > 0 ? before(since, until) : null;
    return { messages: messages.sort(compareMessages), since, isKept: false, mayLackSome, next };
  };
}
