import type { Seconds } from '../flow/clock.ts';

/**
 * Between `from` and `until`, this device's archive has all messages of a conversation under one key.
 *
 *     kept:   m m m m m        m m      (the program closed before relays had sent the days between)
 *             |from   |until
 */
export type WholeSpan = {
  readonly from: Seconds;
  /**
   * The date of the newest message from others, and 0 for none, because this computer's own clock may be wrong. Never later
   * than the time of this computer when relays had answered.
   */
  readonly until: Seconds;
  /** When relays were last asked for more than the new events. */
  readonly askedAt: Seconds;
  /** The room had left the key so long before that no member sends anything under it any more. */
  readonly isOver: boolean;
};

/** What is known of the newest events that this device has kept under one key. The events themselves are in the log. */
export type KeptPage = {
  /** Newest first. */
  readonly dates: readonly Seconds[];
  /** How far back a log shows the conversation. */
  readonly since: Seconds;
  /** The archive may have had more events. */
  readonly isIncomplete: boolean;
};

/** Clocks differ, and what programs send is not older than a day, unless they have said it under a later key as well. */
export const ASKED_AGAIN_SECONDS = 24 * 60 * 60 + 600;

/** Whether the archive has lost events since: the newest message of the span should be in the page. */
export const isBroken = ({ until }: WholeSpan, { dates, since, isIncomplete }: KeptPage): boolean =>
  isIncomplete || (until >= since && !dates.includes(until));

/** The time from which relays may have new events. Null when they have to be asked for everything. */
export function newSince(span: WholeSpan | null, page: KeptPage, now: Seconds): Seconds | null {
  const [newest] = page.dates;
  if (!span || newest === undefined || span.from > page.since || span.until > now) return null;
  return span.isOver ? Number.POSITIVE_INFINITY : Math.min(newest, span.until) - ASKED_AGAIN_SECONDS;
}

/** Relays have sent all events since then. Earlier ones need not be requested again. */
export function extendSpan(span: WholeSpan | null, page: KeptPage, given: WholeSpan): WholeSpan | null {
  if (span && given.from <= span.until - ASKED_AGAIN_SECONDS) {
    return { ...given, from: Math.min(span.from, given.from), until: Math.max(span.until, given.until) };
  }
  return given.from <= page.since ? given : span && { ...span, askedAt: given.askedAt };
}
