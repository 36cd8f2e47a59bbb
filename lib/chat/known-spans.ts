import type { Seconds } from '../flow/clock.ts';
import { ASKED_BACK_SECONDS } from '../room/epochs/past-epochs.ts';
import { type ChatStream, MOST_PAST } from './chat-streams.ts';
import type { ConversationContext } from './conversation-context.ts';
import { ASKED_AGAIN_SECONDS, extendSpan, isBroken, type KeptPage, newSince } from './whole-span.ts';

/** What a log knows of the gaps in this device's archive of its conversation. */
export type KnownSpans = {
  /** Called when the archive has answered. Spans that contradict it are dropped. */
  check(pages: KeptPages): void;
  /** The time from which relays may have new events. Null when they have to be asked for everything. */
  newSince(stream: ChatStream, page: KeptPage | undefined, now: Seconds): Seconds | null;
  /**
   * The older streams of which the archive may lack messages from between these seconds, because this device was not in the room then. Both
   * are the same when nothing older is kept.
   */
  lacking(since: Seconds, until: Seconds): readonly ChatStream[];
  /** Whether the archive has everything since then, under all keys. */
  isWhole(since: Seconds): boolean;
  /** The time from which a relay may have new events that had given everything by `askedAt`. */
  newSinceAnswer(askedAt: Seconds): Seconds;
  /** A message was refused, but may be valid when more is known of the room. So relays have to send it again. */
  leftOut(stream: string): void;
  /** Called when all messages are checked again. */
  forgetLeftOut(): void;
  /** Relays have sent all events since then, and these are written. */
  note(stream: ChatStream, page: KeptPage, given: GivenSpan): void;
  /** When relays were last asked for more than the new events. Null when there is nothing more to ask for. */
  readonly askedAt: Seconds | null;
};

/** By the ids of their streams. */
export type KeptPages = ReadonlyMap<string, KeptPage>;

export type GivenSpan = {
  readonly since: Seconds;
  readonly answeredAt: Seconds;
  /** Relays were asked for everything, not only for new events. */
  readonly isAll: boolean;
};

const nameOf = (stream: string, isUnreadOnly: boolean) => (isUnreadOnly ? `${stream}.unread` : stream);

/** With `isUnreadOnly`, the log begins at the read mark, and knows less than others of the same conversation. */
export function createKnownSpans(
  { archive, channel = '', streams, held, reader }: ConversationContext,
  isUnreadOnly: boolean,
): KnownSpans {
  const { spans } = archive;
  const withLeftOut = new Set<string>();
  // the span of another log is also valid for this one, which begins later
  const spanOf = ({ id }: ChatStream) => spans?.get(nameOf(id, isUnreadOnly)) ?? spans?.get(nameOf(id, false)) ?? null;

  /**
   * A room may have had hundreds of keys, and the first spans of so many are dropped. So one more span, under all keys, tells since when this
   * device has been in the room without a long absence.
   */
  function noteVisit(page: KeptPage, from: Seconds, answeredAt: Seconds): void {
    const before = spans?.get(channel) ?? null;
    const given = { from, until: newestFromOthers(streams.list, answeredAt), askedAt: 0, isOver: false };
    spans?.set(channel, null); // the one that was added last is dropped last
    spans?.set(channel, extendSpan(before, page, given));
  }

  /** Finds out the time by other people's clocks. 0 when there are no messages from others. */
  function newestFromOthers(under: readonly ChatStream[], until: Seconds): number {
    const ids = under.map(({ id }) => id);
    const isOthers = ({ stream = '', participant, sentAt }: (typeof held.list)[number]) =>
      sentAt <= until && participant !== reader && ids.includes(stream);
    return held.list.findLast(isOthers)?.sentAt ?? 0;
  }

  return {
    check(pages) {
      for (const [stream, page] of pages) {
        for (const name of [nameOf(stream, false), nameOf(stream, true)]) {
          const span = spans?.get(name);
          if (span && isBroken(span, page)) spans?.set(name, null);
        }
      }
    },
    newSince: (stream, page, now) => (page ? newSince(spanOf(stream), page, now) : null),
    lacking(since, until) {
      const last = streams.older.findLastIndex(({ lost, leftAt }) => !lost && leftAt >= until);
      const before = streams.older.slice(Math.max(0, last));
      // a device that came before the room left the key, and has kept nothing from the month before, was there from the beginning
      const from = since < until ? since : until - ASKED_BACK_SECONDS + ASKED_AGAIN_SECONDS;
      const hereSince = spans?.get(channel)?.from ?? Number.POSITIVE_INFINITY;
      const isLacking = (stream: ChatStream, place: number) => {
        const usedSince = before[place + 1]?.leftAt ?? 0;
        return (spanOf(stream)?.from ?? hereSince) > Math.min(Math.max(from, usedSince), stream.leftAt);
      };
      return before.filter(isLacking).slice(0, 1 + MOST_PAST);
    },
    isWhole: (since) => streams.list.every((stream) => (spanOf(stream)?.from ?? Number.POSITIVE_INFINITY) <= since),
    newSinceAnswer: (askedAt) => newestFromOthers(streams.list, askedAt) - ASKED_AGAIN_SECONDS,
    leftOut: (stream) => void withLeftOut.add(stream),
    forgetLeftOut: () => withLeftOut.clear(),
    note(stream, page, { since, answeredAt, isAll }) {
      const span = spanOf(stream);
      // a removed member still has the earlier keys, and no later one
      const sameOrLater = streams.list.filter(({ leftAt }) => leftAt >= stream.leftAt);
      const given = {
        from: since,
        until: newestFromOthers([stream], answeredAt),
        askedAt: isAll ? answeredAt : (span?.askedAt ?? 0),
        isOver: newestFromOthers(sameOrLater, answeredAt) > stream.leftAt + ASKED_AGAIN_SECONDS,
      };
      if (stream === streams.current && !isUnreadOnly) noteVisit(page, since, answeredAt);
      const isWhole = !withLeftOut.has(stream.id);
      spans?.set(nameOf(stream.id, isUnreadOnly), isWhole ? extendSpan(span, page, given) : null);
    },
    get askedAt() {
      const each = streams.list.flatMap((stream) => spanOf(stream)?.askedAt ?? []);
      return each.length > 0 ? Math.min(...each) : null;
    },
  };
}
