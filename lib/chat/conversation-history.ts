import type { NostrEvent } from '../nostr/event.ts';
import { createSlices } from '../nostr/slices.ts';
import { KINDS } from '../room/kinds.ts';
import { compareNewestFirst } from './archive-port.ts';
import type { ChatStream } from './chat-streams.ts';
import type { ConversationContext } from './conversation-context.ts';
import { WINDOW_MESSAGES } from './held-messages.ts';
import { createKnownSpans, type KeptPages, type KnownSpans } from './known-spans.ts';
import type { ChatMessage } from './message.ts';
import type { EventSource, MessageIntake } from './message-intake.ts';
import { createMissedMessages } from './missed-messages.ts';
import { createOlderMessages } from './older-messages.ts';
import { createRelayNews } from './relay-news.ts';
import type { KeptPage } from './whole-span.ts';

/**
 * What was said while nobody looked here. This device brings back what it has kept, relays add what is new, and what neither
 * shows by itself, because it lies between the two or further back, is asked for.
 */
export type ConversationHistory = Pick<KnownSpans, 'leftOut'> & {
  /** Resolves when relays have given the newest, or are not waited for any longer. */
  readonly firstAnswer: Promise<void>;
  /** Whether asking for older messages may bring some. */
  readonly hasOlder: boolean;
  /** Gives how many came. */
  loadOlder(limit: number): Promise<number>;
  /** For the next visit. */
  keep(event: NostrEvent, source: EventSource, message?: ChatMessage): void;
  /** What was kept under the keys as they stand now comes into the log, and what relays have beyond that. */
  recall(): void;
  close(): void;
};

/** A message that this log did not have. */
export type Arrival = {
  readonly message: ChatMessage;
  readonly source: EventSource;
  /** Whether this device had it all the same, through another window. Knows it only for whoever asks at once. */
  wasKept(): Promise<boolean>;
};

export type ConversationHistoryNeeds = {
  readonly intake: MessageIntake;
  readonly isUnreadOnly: boolean;
  take(event: NostrEvent, source: EventSource): void;
  onChange(): void;
  onArrival(arrival: Arrival): void;
};

export function createConversationHistory(
  context: ConversationContext,
  needs: ConversationHistoryNeeds,
): ConversationHistory {
  const { archive, clock, streams, held, since, policy, signal } = context;
  const { intake } = needs;
  const inSlices = createSlices(clock);
  let onAnswer = () => {};
  const firstAnswer = new Promise<void>((resolve) => {
    onAnswer = resolve;
  });
  const missed = createMissedMessages(context, takeMissed);
  const known = createKnownSpans(context, needs.isUnreadOnly);
  const news = createRelayNews(context, { missed, known, take, onAnswer });
  let pages = readPages();
  let recalled = recall();

  function take(event: NostrEvent, source: EventSource): void {
    if (!signal.aborted) needs.take(event, source);
  }

  /** It may belong between messages that somebody has scrolled back to, and must not push the oldest of them out. */
  function takeMissed(event: NostrEvent): void {
    if (!held.isTooOld(event.created_at) && !intake.hasSeen(event)) held.grow(1);
    take(event, 'relay');
  }

  async function readPage(d: string): Promise<KeptPage> {
    let isIncomplete = false;
    const onIncomplete = () => {
      isIncomplete = true;
    };
    const events = await archive.read({ kind: KINDS.CHAT, d, since, limit: WINDOW_MESSAGES, onIncomplete });
    return { events, isIncomplete, since: events[WINDOW_MESSAGES - 1]?.created_at ?? since };
  }

  /** Of all keys that the room had. */
  async function readPages(): Promise<KeptPages> {
    return new Map(await Promise.all(streams.list.map(async ({ id }) => [id, await readPage(id)] as const)));
  }

  async function recall(): Promise<void> {
    news.ask(pages);
    const events = [...(await pages).values()].flatMap((page) => page.events);
    // some may not count any more, and then older ones have their place
    for (const event of events.sort(compareNewestFirst)) {
      inSlices(() => held.isTooOld(event.created_at) || take(event, 'archive'));
    }
    await new Promise<void>((resolve) => inSlices(resolve));
  }

  async function isKept({ id, created_at }: NostrEvent, d: string): Promise<boolean> {
    const before = { created_at: created_at + 1, id: '' };
    const events = await archive.read({ kind: KINDS.CHAT, d, since: created_at, before, limit: WINDOW_MESSAGES });
    return events.some((event) => event.id === id);
  }

  /** Newest first. */
  async function readOlder(until: number, most: number): Promise<readonly NostrEvent[]> {
    const before = { created_at: until + 1, id: '' };
    const read = ({ id }: ChatStream) => archive.read({ kind: KINDS.CHAT, d: id, before, limit: most });
    const events = await Promise.all(streams.list.map(read));
    return events.flat().sort(compareNewestFirst).slice(0, most);
  }

  const older = createOlderMessages(context, {
    intake,
    firstAnswer,
    kept: readOlder,
    checkLater: (from, to) => void missed.fetch(from, to),
  });

  return {
    firstAnswer,
    get hasOlder() {
      return !signal.aborted && older.hasMore;
    },
    async loadOlder(most) {
      await recalled;
      const count = signal.aborted ? 0 : await older.load(most);
      if (count > 0) needs.onChange();
      return count;
    },
    keep(event, source, message) {
      const { id = '', epoch } = streams.of(event) ?? {};
      let looked: Promise<boolean> | null = null;
      const wasKept = () => {
        looked ??= isKept(event, id);
        return looked;
      };
      if (message) needs.onArrival({ message, source, wasKept });
      // what arrives while the archive is read must not pass for what it had before
      void pages.then(async () => {
        if (looked) await looked;
        archive.keep(event, { quiet: policy?.quiet ?? false, epoch });
      });
    },
    recall() {
      pages = readPages();
      recalled = recall();
    },
    leftOut: known.leftOut,
    close() {
      news.close();
      missed.close();
      onAnswer();
    },
  };
}
