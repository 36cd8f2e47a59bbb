import { nowSeconds, type Seconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { createSlices } from '../nostr/slices.ts';
import type { ConversationContext } from './conversation-context.ts';
import { type ChatMessage, compareMessages } from './message.ts';
import type { EventSource } from './message-intake.ts';
import { newestStored } from './stored-page.ts';

/** A part of a conversation that was read for a search, and is not in the log. */
export type PastPage = {
  /** In order of time. The first ones of the page before may be among them. */
  readonly messages: readonly ChatMessage[];
  /** The page has everything since then that was found. */
  readonly since: Seconds;
  /** This device had kept them, so that no relay was asked. */
  readonly isKept: boolean;
  /** Where the next page begins. Null when there is nothing older. */
  readonly next: Seconds | null;
};

export type PastNeeds = {
  /** The newest kept events up to that second, newest first. */
  kept(until: Seconds, limit: number): Promise<readonly NostrEvent[]>;
  /** The message as the log would show it. */
  show(event: NostrEvent, source: EventSource): ChatMessage | null;
};

const PAGE = 500;

/** Goes back from a second, first through this device's archive, then through what relays still hold. */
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

  return async function readPast(until = held.list[0]?.sentAt ?? nowSeconds(clock)): Promise<PastPage> {
    const events = await needs.kept(until, PAGE);
    const since = events.at(-1)?.created_at ?? until;
    // relays may have more of the second with which the archive ends
    if (since < until || events.length === PAGE) {
      return { messages: await open(events, 'archive'), since, isKept: true, next: before(since, until) };
    }
    const filter = { ...streams.all(), until, limit: PAGE };
    const page = await newestStored(transport, filter, signal, { mostAreEnough: true });
    if (signal.aborted || transport.connected === false) throw new Error('No relay could be asked for older messages.');
    if (page.events.length === 0) return { messages: [], since: until, isKept: false, next: null };
    const messages = await open(page.events, 'relay');
    return { messages, since: page.since, isKept: false, next: before(page.since, until) };
  };
}
