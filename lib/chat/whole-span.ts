import type { NostrEvent } from '../nostr/event.ts';

/**
 * Nothing is missing between `from` and `until` in what this device has kept of a conversation under one key. Whole seconds.
 *
 *     kept:   m m m m m        m m      (the program closed while relays still gave the days between)
 *             |from   |until
 */
export type WholeSpan = {
  readonly from: number;
  /**
   * The date of the newest message from others, 0 for none: this computer's own clock may be wrong. Never later than its time
   * when relays had answered.
   */
  readonly until: number;
  /** When relays were last asked for more than what is new. */
  readonly askedAt: number;
  /** The room had left the key so long before that nobody sends anything under it any more. */
  readonly isOver: boolean;
};

/** The newest that this device has kept under one key. */
export type KeptPage = {
  /** Newest first. */
  readonly events: readonly NostrEvent[];
  /** How far back a log shows it. Whole seconds. */
  readonly since: number;
  /** The archive may have had more. */
  readonly isIncomplete: boolean;
};

/** No program sends an event that is older than a day, and clocks differ. */
export const ASKED_AGAIN_SECONDS = 24 * 60 * 60 + 600;

/** Whether the archive has lost something since: the newest message of the span would stand in the page. */
export const isBroken = ({ until }: WholeSpan, { events, since, isIncomplete }: KeptPage): boolean =>
  isIncomplete || (until >= since && !events.some((event) => event.created_at === until));

/** From when on relays may have something new. Null when they have to be asked for everything. */
export function newSince(span: WholeSpan | null, page: KeptPage, now: number): number | null {
  const [newest] = page.events;
  if (!span || !newest || span.from > page.since || span.until > now) return null;
  return span.isOver ? Number.POSITIVE_INFINITY : Math.min(newest.created_at, span.until) - ASKED_AGAIN_SECONDS;
}

/** Relays have given all that they have since then. What they gave before need not be asked for again. */
export function extendSpan(span: WholeSpan | null, page: KeptPage, given: WholeSpan): WholeSpan | null {
  if (span && given.from <= span.until - ASKED_AGAIN_SECONDS) {
    return { ...given, from: Math.min(span.from, given.from), until: Math.max(span.until, given.until) };
  }
  return given.from <= page.since ? given : span && { ...span, askedAt: given.askedAt };
}
