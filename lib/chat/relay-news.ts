import { nowSeconds, pause, type Seconds } from '../flow/clock.ts';
import { inTime } from '../flow/until-aborted.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { NewSince } from '../nostr/transport.ts';
import { KINDS } from '../room/kinds.ts';
import { type ChatStream, filterOf, inShares } from './chat-streams.ts';
import type { ConversationContext } from './conversation-context.ts';
import { LONGEST_WAIT_SECONDS } from './early-events.ts';
import { WINDOW_MESSAGES } from './held-messages.ts';
import type { GivenSpan, KeptPages, KnownSpans } from './known-spans.ts';
import type { EventSource } from './message-intake.ts';
import type { MissedMessages } from './missed-messages.ts';
import { newestStored } from './stored-page.ts';

/** Asks relays for the events that this device does not have yet. */
export type RelayNews = {
  /** Asks under the room's present keys. The kept events show which ones are new, unless relays have to send all again. */
  ask(kept: Promise<KeptPages>, isAll: boolean): void;
  close(): void;
};

export type RelayNewsNeeds = {
  readonly missed: MissedMessages;
  readonly known: KnownSpans;
  take(event: NostrEvent, source: EventSource): void;
  /** Relays have sent their stored events, or are no longer waited for. */
  onAnswer(): void;
  /** Most have, and the others are away. */
  onMostAnswered(): void;
};

/** What one filter requests from relays. */
type Question = { readonly streams: readonly ChatStream[]; readonly since: Seconds };

/** An archive that hangs must not keep a room empty. */
export const ARCHIVE_PATIENCE_MS = 3000;
/** After a reconnection, relays send everything again and do not say when they have finished. */
const GIVEN_AGAIN_MS = 10_000;

export function createRelayNews(context: ConversationContext, needs: RelayNewsNeeds): RelayNews {
  const { transport, archive, clock, streams, held, since, signal } = context;
  const { missed, known, take } = needs;
  const openedAt = nowSeconds(clock);
  let kept: Promise<KeptPages> = Promise.resolve(new Map());
  let unsubscribe = () => {};
  let isAnswered = false;
  /** The times of the events from relays, until they have sent all. */
  let heardAt: number[] | null = null;
  /** For these streams, this device had everything that relays returned, so all further events are new. */
  let complete: readonly ChatStream[] = [];
  let allAskedAt = 0;

  function questionsAfter(pages: KeptPages | null): readonly Question[] {
    const now = nowSeconds(clock);
    const newIn = (stream: ChatStream) => Math.max(since, known.newSince(stream, pages?.get(stream.id), now) ?? since);
    const withNews = streams.list.filter((stream) => newIn(stream) < Number.POSITIVE_INFINITY);
    return inShares(withNews).map((share) => ({ streams: share, since: Math.min(...share.map(newIn)) }));
  }

  const isComplete = (event: NostrEvent) => complete.includes(streams.of(event) as ChatStream);

  function subscribe(pages: KeptPages | null): void {
    const endPrevious = unsubscribe;
    const questions = questionsAfter(pages);
    const isAll = questions.flatMap((each) => (each.since > since ? [] : each.streams)).length === streams.list.length;
    // old events that reach a relay late come with the daily request for everything, which needs an archive
    const newSince: NewSince | undefined =
      archive.spans && ((askedAt) => [...questions.map(() => known.newSinceAnswer(askedAt)), undefined]);
    let isWhole = false;
    isAnswered = false;
    heardAt = [];
    complete = streams.list.filter(
      (stream) => known.newSince(stream, pages?.get(stream.id), nowSeconds(clock)) !== null,
    );
    known.forgetLeftOut();
    unsubscribe = transport.subscribe(
      [
        ...questions.map((question) => ({
          ...filterOf(question.streams),
          since: question.since,
          limit: WINDOW_MESSAGES,
        })),
        // relays apply `since` to new events too, and some of these have an old date
        ...(isAll && !newSince ? [] : [{ ...streams.all(), since, limit: 0 }]),
      ],
      (event, _source, isStored) => {
        if (signal.aborted) return;
        heardAt?.push(event.created_at);
        take(event, !isStored ? 'live' : isComplete(event) ? 'new' : 'relay');
      },
      (wholeSince) => {
        if (isWhole || signal.aborted) return;
        isWhole = wholeSince !== undefined;
        if (isWhole) complete = streams.list;
        isAnswered = true;
        void closeGaps(questions, wholeSince);
        needs.onAnswer();
      },
      {
        onMostAnswered: needs.onMostAnswered,
        newSince,
        // without an archive, relays send everything each time
        onGap: newSince && (({ since, until }) => void missed.fetch(since, until)),
      },
    );
    endPrevious(); // only now, so that no event falls between the two subscriptions
  }

  /** How far back relays have sent everything, as far as that can be told. */
  function endOfHeard(): number {
    const newestFirst = (heardAt ?? []).sort((a, b) => b - a);
    heardAt = null;
    // relays with few events reach further back than the others, and leave gaps beyond the limit
    return newestFirst[WINDOW_MESSAGES - 1] ?? newestFirst.at(-1) ?? 0;
  }

  /** Relays return the newest events. Between these and the kept ones there may be more. */
  async function closeGaps(questions: readonly Question[], wholeSince: readonly number[] | undefined): Promise<void> {
    const answeredAt = nowSeconds(clock);
    const endOfNewest = endOfHeard();
    const asked = kept;
    const pages = await asked;
    for (const [index, question] of questions.entries()) {
      const shown = question.streams.map(({ id }) => pages.get(id)?.since ?? since);
      const from = Math.max(question.since, Math.min(...shown));
      const to = wholeSince?.[index] ?? endOfNewest;
      void missed.fetch(from, to, filterOf(question.streams)).then((isClosed) => {
        const given = { since: isClosed ? Math.min(from, to) : to, answeredAt, isAll: question.since === since };
        if (wholeSince) void note(asked, question.streams, given);
      });
    }
  }

  async function note(asked: Promise<KeptPages>, given: readonly ChatStream[], span: GivenSpan): Promise<void> {
    const pages = await asked;
    for (const stream of given) {
      const page = pages.get(stream.id);
      const isWritten = await archive.written({ kind: KINDS.CHAT, d: stream.id });
      // after another change of the key, all messages were checked and requested again
      if (page && isWritten && asked === kept && !signal.aborted) known.note(stream, page, span);
    }
  }

  /** A relay that was away may have events that no other relay has. */
  async function askForAll(): Promise<void> {
    allAskedAt = nowSeconds(clock);
    const given = { answeredAt: allAskedAt, isAll: true };
    const asked = kept;
    for (const share of inShares(streams.list)) {
      const wholeSince = await askForNewest(share);
      if (wholeSince !== null) await note(asked, share, { ...given, since: wholeSince });
    }
  }

  /** Requests as many events as a log shows, also from relays that return fewer at once. Returns how far back they reach. */
  async function askForNewest(share: readonly ChatStream[]): Promise<number | null> {
    const filter = { ...filterOf(share), since, limit: WINDOW_MESSAGES };
    let until = nowSeconds(clock) + LONGEST_WAIT_SECONDS;
    let left = WINDOW_MESSAGES;
    while (left > 0 && until > since) {
      const page = await newestStored(transport, { ...filter, until }, signal, { urgency: 'past' });
      if (!page.isWhole) return null;
      for (const event of page.events) take(event, 'new');
      left -= page.events.filter((event) => event.created_at >= page.since).length;
      if (page.since === until) break;
      until = page.since;
    }
    return until;
  }

  const stopAskingDaily = archive.spans?.askDaily({
    get askedAt() {
      return transport.connected === false ? null : Math.max(allAskedAt, known.askedAt ?? openedAt);
    },
    ask: askForAll,
  });

  const stopHearing = transport.onConnection?.(async () => {
    if (!transport.connected || !isAnswered || heardAt) return;
    const from = held.list.at(-1)?.sentAt ?? since;
    heardAt = [];
    await pause(clock, GIVEN_AGAIN_MS);
    if (!signal.aborted) void missed.fetch(from, endOfHeard());
  });

  return {
    ask(pages, isAll) {
      kept = pages;
      const answer = inTime(clock, ARCHIVE_PATIENCE_MS, 'The archive does not answer.', () => pages, signal);
      const question = answer
        .catch(() => null)
        .then((found) => {
          if (kept !== pages || signal.aborted) return;
          if (found) known.check(found);
          subscribe(isAll ? null : found);
        });
      transport.expect?.(question);
    },
    close() {
      unsubscribe();
      stopHearing?.();
      stopAskingDaily?.();
    },
  };
}
