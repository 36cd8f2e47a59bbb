import type { Filter, NostrEvent } from './event.ts';
import type { OneTimeNeeds } from './one-time-request.ts';
import type { RelayLink } from './relay-link.ts';
import type { ReadEvidence } from './relay-texts.ts';
import type { Urgency } from './relay-turns.ts';
import { StandingRequest } from './standing-request.ts';
import { StoredAnswer } from './stored-answer.ts';
import type { OnStoredEnd } from './transport.ts';

export type PoolSubscriptionNeeds = OneTimeNeeds & {
  /** A fraction below 1. */
  random(): number;
  readonly filters: readonly Filter[];
  urgency(): Urgency;
  /** Whether this pool can say to the relay who it is. */
  hasIdentity(url: string): boolean;
  readonly onEvent: (event: NostrEvent, source: string, isStored: boolean) => void;
  readonly onStoredEnd: OnStoredEnd | undefined;
  /** Asked before anything is done about an event. */
  readonly wants: ((event: NostrEvent) => boolean) | undefined;
  readonly onLine: OnLine | undefined;
};

/** What whoever asks has heard of the stored events before. */
export type History = {
  /** Milliseconds since 1970. By then the end of the stored events is told. */
  readonly deadlineAt: number;
  /** It needs not be told: everything that was stored is there. */
  readonly loaded: boolean;
};

export function checkHistory({ deadlineAt, loaded }: History): void {
  if (Number.isSafeInteger(deadlineAt) && deadlineAt >= 0 && typeof loaded === 'boolean') return;
  throw new Error('invalid subscription history deadline');
}

/** Told when a relay has given its stored events, so that nothing new is missed from then on, and when it hears us no more. */
export type OnLine = (url: string, isOpen: boolean) => void;

/** Nobody waits longer than this for the slowest relay. */
const LONGEST_WAIT_MS = 8_000;
/** A relay to which no connection stands by then. */
const UNREACHED_MS = 2_000;
const MOST_SEEN = 8_192;

/** One question to several relays. Their answers become one stream: verified, and each event once. */
export class PoolSubscription {
  readonly #needs: PoolSubscriptionNeeds;
  readonly #requests = new Map<string, StandingRequest>();
  readonly #seen = new Set<string>();
  /** Events of which a copy waits, and may be checked on another thread meanwhile. */
  readonly #ahead = new Set<string>();
  /** The relays whose stored events are still awaited. */
  readonly #owing = new Set<string>();
  /** Of the relays that were reached. */
  readonly #answers = new Map<string, StoredAnswer>();
  #isTold = false;
  #toldWhole = false;
  /** Nobody waits for longer. */
  #endsAt = 0;
  #stopDeadline = () => {};
  #ended = false;

  constructor(needs: PoolSubscriptionNeeds) {
    this.#needs = needs;
  }

  /** Names the relays, each of which is asked once it is connected. Their stored events end anew. */
  start(urls: readonly string[], history?: History): void {
    const { clock } = this.#needs;
    const wait = history ? Math.max(0, history.deadlineAt - clock.nowMs()) : LONGEST_WAIT_MS;
    this.#answers.clear();
    this.#endsAt = clock.steadyMs() + Math.min(wait, LONGEST_WAIT_MS);
    this.#isTold = this.#toldWhole = history?.loaded ?? false;
    this.goOn(urls);
  }

  /** After a pause, with what was told and what is awaited as before. */
  goOn(urls: readonly string[]): void {
    const { clock } = this.#needs;
    for (const url of this.#requests.keys()) if (!urls.includes(url)) this.#requests.delete(url);
    for (const url of urls) {
      if (!this.#isTold) this.#owing.add(url);
      if (!this.#requests.has(url)) this.#requests.set(url, this.#requestFor(url));
    }
    if (this.#isTold) return;
    const stopLast = clock.later(() => {
      this.#owing.clear();
      this.#tellStoredEnd();
    }, this.#endsAt - clock.steadyMs());
    const stopFirst = clock.later(() => this.#giveUpUnreached(), UNREACHED_MS);
    this.#stopDeadline = () => {
      stopLast();
      stopFirst();
    };
  }

  /** Somebody else was reached, so it is not this device that is cut off. */
  #giveUpUnreached(): void {
    if (this.#ended || this.#isTold || this.#answers.size === 0) return;
    for (const url of this.#owing) if (!this.#answers.has(url)) this.#owing.delete(url);
    if (this.#owing.size > 0) return;
    this.#stopDeadline();
    this.#tellStoredEnd();
  }

  ask(link: RelayLink): void {
    const { url } = link;
    if (link.client && !this.#answers.has(url)) this.#answers.set(url, new StoredAnswer(this.#needs.filters));
    this.#requests.get(url)?.ask(link);
  }

  /** Whether a connection to the relay would be of any use. */
  wants(url: string): boolean {
    return this.#requests.get(url)?.wanted ?? false;
  }

  evidence(url: string): ReadEvidence | null {
    return this.#requests.get(url)?.evidence ?? null;
  }

  /** Asks nobody any more, until the next start. */
  pause(): void {
    this.#stopDeadline();
    this.#owing.clear();
    for (const request of this.#requests.values()) request.stop();
  }

  end(): void {
    this.#ended = true;
    this.pause();
  }

  #requestFor(url: string): StandingRequest {
    const { clock, random, filters, urgency, wants, inSlices, checksAhead, hasIdentity } = this.#needs;
    return new StandingRequest({
      clock,
      random,
      filters,
      urgency,
      hasIdentity: () => hasIdentity(url),
      onEvent: (event, isStored) => {
        this.#answers.get(url)?.add(event);
        if (this.#seen.has(event.id) || wants?.(event) === false) return;
        inSlices(
          () => this.#receive(event, url, isStored),
          (waiting) => {
            // the copies of other relays will have been seen by then
            if (!this.#ahead.has(event.id)) checksAhead?.add(event, waiting);
            this.#ahead.add(event.id);
          },
        );
      },
      onAnswered: (isWhole) => {
        const answer = this.#answers.get(url);
        if (answer && isWhole) answer.isOver = true;
        // behind the events that still wait
        inSlices(() => {
          this.#answered(url);
          if (!this.#ended) this.#needs.onLine?.(url, isWhole);
        });
      },
    });
  }

  #receive(event: NostrEvent, url: string, isStored: boolean): void {
    this.#ahead.delete(event.id);
    // seen is what was verified: a forged copy from one relay must not hide the real event of another
    if (this.#ended || this.#seen.has(event.id) || !this.#needs.verify(event)) return;
    this.#seen.add(event.id);
    if (this.#seen.size > MOST_SEEN) this.#seen.delete(this.#seen.values().next().value ?? '');
    this.#needs.onEvent(event, url, isStored);
  }

  #answered(url: string): void {
    if (this.#ended) return;
    const isAwaited = this.#owing.delete(url);
    if (this.#owing.size > 0) return;
    this.#stopDeadline();
    // whoever was not waited for any longer may complete the answer
    if (isAwaited || (!this.#toldWhole && this.#wholeSince())) this.#tellStoredEnd();
  }

  #tellStoredEnd(): void {
    this.#isTold = true;
    const wholeSince = this.#wholeSince();
    this.#toldWhole = wholeSince !== undefined;
    this.#needs.onStoredEnd?.(wholeSince);
  }

  /** Undefined while somebody who was reached, and lets us read, owes an answer. */
  #wholeSince(): readonly number[] | undefined {
    const answers = [...this.#answers].filter(([url, { isOver }]) => isOver || this.wants(url)).map(([, each]) => each);
    if (answers.length === 0 || answers.some(({ isOver }) => !isOver)) return undefined;
    const ofRelays = answers.map(({ wholeSince }) => wholeSince);
    return this.#needs.filters.map((_, index) => Math.max(...ofRelays.map((each) => each[index] ?? 0)));
  }
}
