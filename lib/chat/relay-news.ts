import { nowSeconds, pause } from '../flow/clock.ts';
import { inTime } from '../flow/until-aborted.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { KINDS } from '../room/kinds.ts';
import { type ChatStream, filterOf, inShares } from './chat-streams.ts';
import type { ConversationContext } from './conversation-context.ts';
import { LONGEST_WAIT_SECONDS } from './early-events.ts';
import { WINDOW_MESSAGES } from './held-messages.ts';
import type { GivenSpan, KeptPages, KnownSpans } from './known-spans.ts';
import type { EventSource } from './message-intake.ts';
import type { MissedMessages } from './missed-messages.ts';
import { newestStored } from './stored-page.ts';

/** Asks relays for what this device does not have yet. */
export type RelayNews = {
  /** Asks under the room's keys as they stand now. What was kept under them tells what is new. */
  ask(kept: Promise<KeptPages>): void;
  close(): void;
};

export type RelayNewsNeeds = {
  readonly missed: MissedMessages;
  readonly known: KnownSpans;
  take(event: NostrEvent, source: EventSource): void;
  /** Relays have given what they hold, or are not waited for any longer. */
  onAnswer(): void;
};

/** What relays are asked for in one filter. */
type Question = { readonly streams: readonly ChatStream[]; readonly since: number };

/** An archive that hangs must not keep a room silent. */
const ARCHIVE_PATIENCE_MS = 3000;
/** After a break relays give everything once more, and do not say when they have. */
const GIVEN_AGAIN_MS = 10_000;

export function createRelayNews(context: ConversationContext, needs: RelayNewsNeeds): RelayNews {
  const { transport, archive, clock, streams, held, since, signal } = context;
  const { missed, known, take } = needs;
  const openedAt = nowSeconds(clock);
  let kept: Promise<KeptPages> = Promise.resolve(new Map());
  let unsubscribe = () => {};
  let isAnswered = false;
  /** The seconds of what relays give, until they have given all. */
  let heardAt: number[] | null = null;
  /** This device had all that relays have given under these, so that whatever else they give is new. */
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
        ...(isAll ? [] : [{ ...streams.all(), since, limit: 0 }]),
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
    );
    endPrevious(); // only now, so that no event falls between the two
  }

  /** How far back relays have given everything, as far as that shows. */
  function endOfHeard(): number {
    const newestFirst = (heardAt ?? []).sort((a, b) => b - a);
    heardAt = null;
    // relays that keep little reach further back than the others, and beyond the limit they leave gaps
    return newestFirst[WINDOW_MESSAGES - 1] ?? newestFirst.at(-1) ?? 0;
  }

  /** Relays give the newest. Between that and what was kept there may be more. */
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
      // under another key of the room everything was judged anew, and asked for again
      if (page && isWritten && asked === kept && !signal.aborted) known.note(stream, page, span);
    }
  }

  /** A relay that was away may have what no other has. */
  async function askForAll(): Promise<void> {
    allAskedAt = nowSeconds(clock);
    const given = { answeredAt: allAskedAt, isAll: true };
    const asked = kept;
    for (const share of inShares(streams.list)) {
      const wholeSince = await askForNewest(share);
      if (wholeSince !== null) await note(asked, share, { ...given, since: wholeSince });
    }
  }

  /** As many as a log shows, also from relays that give less at once. Gives how far back that reaches. */
  async function askForNewest(share: readonly ChatStream[]): Promise<number | null> {
    const filter = { ...filterOf(share), since, limit: WINDOW_MESSAGES };
    let until = nowSeconds(clock) + LONGEST_WAIT_SECONDS;
    let left = WINDOW_MESSAGES;
    while (left > 0 && until > since) {
      const page = await newestStored(transport, { ...filter, until }, signal, 'past');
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
    ask(pages) {
      kept = pages;
      const answer = inTime(clock, ARCHIVE_PATIENCE_MS, 'The archive does not answer.', () => pages, signal);
      const question = answer
        .catch(() => null)
        .then((found) => {
          if (kept !== pages || signal.aborted) return;
          if (found) known.check(found);
          subscribe(found);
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
