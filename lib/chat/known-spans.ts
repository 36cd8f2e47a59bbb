import type { ChatStream } from './chat-streams.ts';
import type { ConversationContext } from './conversation-context.ts';
import { ASKED_AGAIN_SECONDS, extendSpan, isBroken, type KeptPage, newSince } from './whole-span.ts';

/** What a log knows of the gaps in what this device has kept of its conversation. Times are whole seconds. */
export type KnownSpans = {
  /** The archive has answered. What does not agree with it counts no more. */
  check(pages: KeptPages): void;
  /** From when on relays may have something new. Null when they have to be asked for everything. */
  newSince(stream: ChatStream, page: KeptPage | undefined, now: number): number | null;
  /** A message was refused, but may count when more is known of the room. So relays have to give it again. */
  leftOut(stream: string): void;
  /** Everything is judged anew. */
  forgetLeftOut(): void;
  /** Relays have given all that they have since then, and it is written. */
  note(stream: ChatStream, page: KeptPage, given: GivenSpan): void;
  /** When relays were last asked for everything that they are not asked for each time. Null when there is no such thing. */
  readonly askedAt: number | null;
};

/** By the ids of their streams. */
export type KeptPages = ReadonlyMap<string, KeptPage>;

export type GivenSpan = {
  readonly since: number;
  readonly answeredAt: number;
  /** Relays were asked for everything, not only for what is new. */
  readonly isAll: boolean;
};

const nameOf = (stream: string, isUnreadOnly: boolean) => (isUnreadOnly ? `${stream}.unread` : stream);

/** With `isUnreadOnly`, the log begins at the read mark, and knows less than others of the same conversation. */
export function createKnownSpans(
  { archive, streams, held, reader }: ConversationContext,
  isUnreadOnly: boolean,
): KnownSpans {
  const { spans } = archive;
  const withLeftOut = new Set<string>();
  // what another log knows holds for this one, too, which begins later
  const spanOf = ({ id }: ChatStream) => spans?.get(nameOf(id, isUnreadOnly)) ?? spans?.get(nameOf(id, false)) ?? null;

  /** Tells the time by the clocks of others. 0 when nobody has said anything. */
  function newestFromOthers(under: readonly ChatStream[], until: number): number {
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
    leftOut: (stream) => void withLeftOut.add(stream),
    forgetLeftOut: () => withLeftOut.clear(),
    note(stream, page, { since, answeredAt, isAll }) {
      const span = spanOf(stream);
      // whoever was removed still has the earlier keys, and no later one
      const sameOrLater = streams.list.filter(({ leftAt }) => leftAt >= stream.leftAt);
      const given = {
        from: since,
        until: newestFromOthers([stream], answeredAt),
        askedAt: isAll ? answeredAt : (span?.askedAt ?? 0),
        isOver: newestFromOthers(sameOrLater, answeredAt) > stream.leftAt + ASKED_AGAIN_SECONDS,
      };
      const isWhole = !withLeftOut.has(stream.id);
      spans?.set(nameOf(stream.id, isUnreadOnly), isWhole ? extendSpan(span, page, given) : null);
    },
    get askedAt() {
      const each = streams.list.flatMap((stream) => spanOf(stream)?.askedAt ?? []);
      return each.length > 0 ? Math.min(...each) : null;
    },
  };
}
