import { pause, type Seconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { createSlices } from '../nostr/slices.ts';
import { KINDS } from '../room/kinds.ts';
import { compareNewestFirst } from './archive-port.ts';
import { type ChatStream, streamOf } from './chat-streams.ts';
import type { ConversationContext } from './conversation-context.ts';
import { WINDOW_MESSAGES } from './held-messages.ts';
import { createKeptMessages } from './kept-messages.ts';
import { createKnownSpans, type KeptPages, type KnownSpans } from './known-spans.ts';
import type { ChatMessage } from './message.ts';
import type { EventSource, MessageIntake } from './message-intake.ts';
import { createMissedMessages } from './missed-messages.ts';
import { createOlderMessages } from './older-messages.ts';
import { createPastReader, type PastPage } from './past-messages.ts';
import { ARCHIVE_PATIENCE_MS, createRelayNews } from './relay-news.ts';
import type { KeptPage } from './whole-span.ts';

/**
 * The messages from the time when this device was away. The archive gives back what it has kept, and relays add new events.
 * Messages between these two or from before them are requested separately.
 */
export type ConversationHistory = Pick<KnownSpans, 'leftOut'> & {
  /** Resolves when relays have sent the newest messages, or are no longer waited for. */
  readonly firstAnswer: Promise<void>;
  /** Resolves then, or earlier: when most relays have, and the others are away. */
  readonly enoughToShow: Promise<void>;
  /** Resolves when the log has what the archive keeps, or the archive has not answered for some seconds. */
  readonly recalled: Promise<void>;
  /** Whether asking for older messages may bring some. */
  readonly hasOlder: boolean;
  /** Returns how many messages came. */
  loadOlder(limit: number): Promise<number>;
  /** Reads a page of what is older than the log, and takes nothing into it. */
  readPast(until?: Seconds): Promise<PastPage>;
  /** Keeps an event for the next visit. */
  keep(event: NostrEvent, source: EventSource, message?: ChatMessage): void;
  /** Adds what was kept under the room's present keys to the log, and asks relays for the rest, or for everything. */
  recall(isAll?: boolean): void;
  close(): void;
};

/** A message that this log did not have. */
export type Arrival = {
  readonly message: ChatMessage;
  readonly source: EventSource;
  /** Whether this device already had the message from another window. The answer is right only when it is asked for at once. */
  wasKept(): Promise<boolean>;
};

export type ConversationHistoryNeeds = {
  readonly intake: MessageIntake;
  readonly isUnreadOnly: boolean;
  take(event: NostrEvent, source: EventSource): void;
  /** The message as the log would show it. */
  show(event: NostrEvent, source: EventSource): ChatMessage | null;
  onChange(): void;
  onArrival(arrival: Arrival): void;
  /** Called before an event is kept, with the id of the room's key that opens it. */
  readonly keepsUnder?: ((epoch: string) => void) | undefined;
};

export function createConversationHistory(
  context: ConversationContext,
  needs: ConversationHistoryNeeds,
): ConversationHistory {
  const { archive, clock, streams, held, since, policy, signal } = context;
  const { intake } = needs;
  const inSlices = createSlices(clock);
  let onAnswer = () => {};
  let onMostAnswered = () => {};
  const firstAnswer = new Promise<void>((resolve) => {
    onAnswer = resolve;
  });
  const enoughToShow = new Promise<void>((resolve) => {
    onMostAnswered = resolve;
    void firstAnswer.then(resolve);
  });
  const missed = createMissedMessages(context, takeMissed);
  const known = createKnownSpans(context, needs.isUnreadOnly);
  const kept = createKeptMessages(context);
  const news = createRelayNews(context, { missed, known, take, onAnswer, onMostAnswered });
  let pages: Promise<KeptPages>;
  let recalled: Promise<void>;
  /** The keys under which the log has what was kept. */
  let recalledUnder: ReadonlySet<string> = new Set();
  recall();
  const archivePatience = pause(clock, ARCHIVE_PATIENCE_MS);

  function take(event: NostrEvent, source: EventSource): void {
    if (!signal.aborted) needs.take(event, source);
  }

  /** The message may belong between older ones to which the reader has scrolled, and must not displace the oldest of them. */
  function takeMissed(event: NostrEvent): void {
    if (!held.isTooOld(event.created_at) && !intake.hasSeen(event)) held.grow(1);
    take(event, 'relay');
  }

  async function readPage(d: string) {
    let isIncomplete = false;
    const onIncomplete = () => {
      isIncomplete = true;
    };
    const events = await archive.read({ kind: KINDS.CHAT, d, since, limit: WINDOW_MESSAGES, onIncomplete });
    const dates = events.map((event) => event.created_at);
    const page: KeptPage = { dates, isIncomplete, since: dates[WINDOW_MESSAGES - 1] ?? since };
    return { id: d, events, page };
  }

  /**
   * Whether the log had only these keys when the person looked back in it, and the room has used another one for long. Between what they
   * found and the newest messages there are others then. Without the old ones, looking back again brings all in their order.
   */
  function lacksMiddle(known: readonly ChatStream[]): boolean {
    return known.length > 0 && known.length < streams.list.length && known.every(({ leftAt }) => leftAt < since);
  }

  /** Reads the newest events under each key that the room had, and first those under the last ones. */
  function recall(isAll = false): void {
    const { list, older } = streams;
    const read = Promise.all(list.map(({ id }) => readPage(id)));
    const isKnown = ({ epoch }: ChatStream) => recalledUnder.has(epoch);
    const unread = older.filter((stream) => isAll || !isKnown(stream));
    if (lacksMiddle(list.filter(isKnown))) held.keepOnly(({ sentAt }) => sentAt >= since);
    recalledUnder = new Set([...list, ...older].map(({ epoch }) => epoch));
    // the dates stay as long as the log, and the events only until they are in it
    pages = read.then((each) => new Map(each.map(({ id, page }) => [id, page])));
    recalled = read.then(async (each) => {
      const events = each.flatMap((stream) => stream.events);
      await takeKept(events);
      await takeKept(await kept.older(events, unread, { since, most: WINDOW_MESSAGES }));
    });
    news.ask(pages, isAll);
  }

  function takeKept(events: readonly NostrEvent[]): Promise<void> {
    // some may not count any more, which leaves room for older ones
    for (const event of events.toSorted(compareNewestFirst)) {
      inSlices(() => held.isTooOld(event.created_at) || take(event, 'archive'));
    }
    return new Promise((resolve) => inSlices(resolve));
  }

  async function isKept({ id, created_at }: NostrEvent, d: string): Promise<boolean> {
    const before = { created_at: created_at + 1, id: '' };
    const events = await archive.read({ kind: KINDS.CHAT, d, since: created_at, before, limit: WINDOW_MESSAGES });
    return events.some((event) => event.id === id);
  }

  /** Leaves out the time in which the room had only keys for which relays are no longer asked. */
  const withinAsked = (from: Seconds) => Math.max(from, streams.askedSince);

  /** The newest kept events up to that second. For a time in which this device was away, relays are asked under its older keys as well. */
  async function lookBack(until: Seconds, most: number): Promise<readonly NostrEvent[]> {
    const page = await kept.newest(until, most);
    streams.askAgain(known.lacking(page.at(-1)?.created_at ?? until, until));
    return page;
  }

  const older = createOlderMessages(context, {
    intake,
    enoughToShow,
    kept: lookBack,
    checkLater: (from, to) => void missed.fetch(withinAsked(from), to),
  });

  return {
    firstAnswer,
    enoughToShow,
    get recalled() {
      return Promise.race([recalled, archivePatience]);
    },
    get hasOlder() {
      return !signal.aborted && older.hasMore;
    },
    async loadOlder(most) {
      await recalled;
      const count = signal.aborted ? 0 : await older.load(most);
      if (count > 0) needs.onChange();
      return count;
    },
    readPast: createPastReader(context, {
      kept: lookBack,
      isWhole: (from) => known.isWhole(withinAsked(from)),
      show: needs.show,
    }),
    keep(event, source, message) {
      const { id = '', epoch } = streams.find(streamOf(event)) ?? {};
      let looked: Promise<boolean> | null = null;
      const wasKept = () => {
        looked ??= isKept(event, id);
        return looked;
      };
      if (message) needs.onArrival({ message, source, wasKept });
      if (epoch) needs.keepsUnder?.(epoch);
      // events that arrive while the archive is read must not count as kept before
      void pages.then(async () => {
        if (looked) await looked;
        archive.keep(event, { quiet: policy?.quiet ?? false, epoch });
      });
    },
    recall,
    leftOut: known.leftOut,
    close() {
      news.close();
      missed.close();
      onAnswer();
    },
  };
}
