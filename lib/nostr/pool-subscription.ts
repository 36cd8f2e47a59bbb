import type { Seconds } from '../flow/clock.ts';
import type { Filter, NostrEvent } from './event.ts';
import type { OneTimeNeeds } from './one-time-request.ts';
import type { RelayLink } from './relay-link.ts';
import type { ReadEvidence } from './relay-texts.ts';
import type { Urgency } from './relay-turns.ts';
import { StandingRequest } from './standing-request.ts';
import { StoredAnswer } from './stored-answer.ts';
import type { OnStoredEnd, SubscriptionTerms } from './transport.ts';

export type PoolSubscriptionNeeds = OneTimeNeeds & {
  /** Returns a fraction from 0 up to, but not including, 1. */
  random(): number;
  readonly filters: readonly Filter[];
  urgency(): Urgency;
  /** Whether this pool can authenticate at the relay. */
  hasIdentity(url: string): boolean;
  readonly onEvent: (event: NostrEvent, source: string, isStored: boolean) => void;
  readonly onStoredEnd: OnStoredEnd | undefined;
  /** When the relay begins to count as away for a person who waits, if it was asked at that time. In steady milliseconds. */
  awayFrom(url: string, askedAt: number): number;
} & Pick<PoolSubscriptionTerms, 'wants' | 'onMostAnswered' | 'newSince' | 'onGap' | 'onLine'>;

export type PoolSubscriptionTerms = SubscriptionTerms & {
  readonly onLine?: OnLine | undefined;
  readonly history?: History | undefined;
};

/** What the subscriber already knows of the stored events. */
export type History = {
  /** Milliseconds since 1970. The end of the stored events is reported by then. */
  readonly deadlineAt: number;
  /** The subscriber has all stored events already, so their end need not be reported. */
  readonly loaded: boolean;
};

export function checkHistory({ deadlineAt, loaded }: History): void {
  if (Number.isSafeInteger(deadlineAt) && deadlineAt >= 0 && typeof loaded === 'boolean') return;
  throw new Error('invalid subscription history deadline');
}

/**
 * Called with true when a relay has sent its stored events and now sends each new one, and with false when the relay no longer
 * hears this device.
 */
export type OnLine = (url: string, isOpen: boolean) => void;

/** Subscribers do not wait longer than this for the slowest relay. */
const LONGEST_WAIT_MS = 8_000;
const MOST_SEEN = 8_192;

/** One request to several relays. Their answers become one stream of valid events, each of which comes once. */
export class PoolSubscription {
  readonly #needs: PoolSubscriptionNeeds;
  readonly #requests = new Map<string, StandingRequest>();
  readonly #seen = new Set<string>();
  /** Events of which a copy waits here. Another thread may check them meanwhile. */
  readonly #ahead = new Set<string>();
  /** The relays whose stored events have not all come yet. */
  readonly #owing = new Set<string>();
  /** The answers of the relays that were reached. */
  readonly #answers = new Map<string, StoredAnswer>();
  /** What the last whole answer of each relay said. */
  readonly #given = new Map<string, readonly Seconds[]>();
  #isTold = false;
  #toldWhole = false;
  /** The latest time at which the end of the stored events is reported. */
  #endsAt = 0;
  #stopDeadline = () => {};
  #isMostTold = false;
  #stopLooking = () => {};
  #ended = false;

  constructor(needs: PoolSubscriptionNeeds) {
    this.#needs = needs;
  }

  /** Sets the relays, each of which is asked once it is connected. The end of their stored events is reported anew. */
  start(urls: readonly string[], history?: History): void {
    const { clock } = this.#needs;
    const wait = history ? Math.max(0, history.deadlineAt - clock.nowMs()) : LONGEST_WAIT_MS;
    this.#answers.clear();
    this.#endsAt = clock.steadyMs() + Math.min(wait, LONGEST_WAIT_MS);
    this.#isTold = this.#toldWhole = history?.loaded ?? false;
    this.#isMostTold = false;
    this.goOn(urls);
  }

  /** Continues after a pause. What was reported and what is awaited stay as they were. */
  goOn(urls: readonly string[]): void {
    const { clock } = this.#needs;
    for (const url of this.#requests.keys()) {
      if (urls.includes(url)) continue;
      this.#requests.delete(url);
      this.#given.delete(url);
    }
    for (const url of urls) {
      if (!this.#isTold) this.#owing.add(url);
      if (!this.#requests.has(url)) this.#requests.set(url, this.#requestFor(url));
    }
    if (this.#isTold) return;
    this.#stopDeadline = clock.later(() => {
      this.#owing.clear();
      this.#tellStoredEnd();
    }, this.#endsAt - clock.steadyMs());
  }

  ask(link: RelayLink): void {
    const { url } = link;
    if (link.client && !this.#answers.has(url)) {
      this.#answers.set(url, new StoredAnswer(this.#needs.filters, this.#given.get(url)));
    }
    this.#requests.get(url)?.ask(link);
  }

  /** Whether a connection to the relay would be useful. */
  wants(url: string): boolean {
    return this.#requests.get(url)?.wanted ?? false;
  }

  evidence(url: string): ReadEvidence | null {
    return this.#requests.get(url)?.evidence ?? null;
  }

  /** Sends no more requests until the next start. */
  pause(): void {
    this.#stopDeadline();
    this.#stopLooking();
    this.#owing.clear();
    for (const request of this.#requests.values()) request.stop();
  }

  end(): void {
    this.#ended = true;
    this.pause();
  }

  #requestFor(url: string): StandingRequest {
    const { clock, random, filters, newSince, urgency, wants, inSlices, checksAhead, hasIdentity } = this.#needs;
    return new StandingRequest({
      clock,
      random,
      filters,
      newSince,
      afterEvents: inSlices,
      urgency,
      hasIdentity: () => hasIdentity(url),
      onEvent: (event, isStored) => {
        this.#answers.get(url)?.add(event);
        if (this.#seen.has(event.id) || wants?.(event) === false) return;
        inSlices(
          () => this.#receive(event, url, isStored),
          (waiting) => {
            // by then the copies from other relays will have been checked
            if (!this.#ahead.has(event.id)) checksAhead?.add(event, waiting);
            this.#ahead.add(event.id);
          },
        );
      },
      onAnswered: (isWhole, gap) => {
        // what a relay leaves out of its first answer belongs to the end of the stored events, which is still to be reported
        const isLater = this.#given.has(url) || this.#toldWhole;
        const answer = this.#answers.get(url);
        if (answer && isWhole) {
          answer.isOver = true;
          this.#given.set(url, answer.wholeSince);
        }
        // after the events that still wait
        inSlices(() => {
          this.#answered(url);
          if (this.#ended) return;
          if (gap && isLater) this.#needs.onGap?.(gap);
          this.#needs.onLine?.(url, isWhole);
        });
      },
    });
  }

  #receive(event: NostrEvent, url: string, isStored: boolean): void {
    this.#ahead.delete(event.id);
    // only a valid event counts as seen: a forged copy from one relay must not hide the real event of another
    if (this.#ended || this.#seen.has(event.id) || !this.#needs.verify(event)) return;
    this.#seen.add(event.id);
    if (this.#seen.size > MOST_SEEN) this.#seen.delete(this.#seen.values().next().value ?? '');
    this.#needs.onEvent(event, url, isStored);
  }

  #answered(url: string): void {
    if (this.#ended) return;
    const isAwaited = this.#owing.delete(url);
    if (this.#owing.size > 0) {
      this.#lookForMost();
      return;
    }
    this.#stopDeadline();
    // a relay that is no longer waited for may still complete the answer
    if (isAwaited || (!this.#toldWhole && this.#wholeSince())) this.#tellStoredEnd();
  }

  /** Waits for relays that are only slow, and for all while half of them or fewer have answered. */
  #lookForMost(): void {
    const { clock, awayFrom, onMostAnswered } = this.#needs;
    this.#stopLooking();
    const answered = [...this.#answers.values()].filter(({ isOver }) => isOver).length;
    if (!onMostAnswered || this.#isTold || this.#isMostTold || answered <= this.#requests.size / 2) return;
    const now = clock.steadyMs();
    const awayAt = Array.from(this.#owing, (url) => awayFrom(url, this.#requests.get(url)?.askedAt ?? now));
    const wait = Math.max(...awayAt) - now;
    if (wait > 0) {
      this.#stopLooking = clock.later(() => this.#lookForMost(), wait);
      return;
    }
    this.#isMostTold = true;
    onMostAnswered();
  }

  #tellStoredEnd(): void {
    this.#stopLooking();
    this.#isTold = true;
    const wholeSince = this.#wholeSince();
    this.#toldWhole = wholeSince !== undefined;
    this.#needs.onStoredEnd?.(wholeSince, this.#isFromAll());
  }

  #isFromAll(): boolean {
    return [...this.#requests.keys()].every((url) => this.#answers.get(url)?.isOver || !this.wants(url));
  }

  /** Undefined while a relay that was reached, and lets this device read, still owes its stored events. */
  #wholeSince(): readonly number[] | undefined {
    const answers = [...this.#answers].filter(([url, { isOver }]) => isOver || this.wants(url)).map(([, each]) => each);
    if (answers.length === 0 || answers.some(({ isOver }) => !isOver)) return undefined;
    const ofRelays = answers.map(({ wholeSince }) => wholeSince);
    return this.#needs.filters.map((_, index) => Math.max(...ofRelays.map((each) => each[index] ?? 0)));
  }
}
