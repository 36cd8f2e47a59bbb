import type { Clock } from '../flow/clock.ts';
import type { Filter, NostrEvent } from './event.ts';
import { backoffDelay } from './relay-backoff.ts';
import { MOST_FILTERS } from './relay-client.ts';
import type { RelayLink } from './relay-link.ts';
import { isRateLimited, type ReadEvidence, readEvidenceOf, refusesForGood } from './relay-texts.ts';
import type { Urgency } from './relay-turns.ts';

export type StandingRequestNeeds = {
  readonly clock: Clock;
  /** A fraction below 1. */
  random(): number;
  readonly filters: readonly Filter[];
  urgency(): Urgency;
  /** Whether this pool can say to the relay who it is. */
  hasIdentity(): boolean;
  /** `isStored`: the relay gives it as a part of its answer, and does not pass it on by itself. */
  onEvent(event: NostrEvent, isStored: boolean): void;
  /** Nothing more is to be waited for: all stored events came (`isWhole`), or the relay ended the request. */
  onAnswered(isWhole: boolean): void;
};

/** A relay that says nothing may have lost the request. */
const SILENCE_MS = 5_000;
/** One that stops in the middle may only be slow. After so much silence in all it is left in peace for a while. */
const GIVE_UP_MS = 20_000;
/** An answer within this time says that the relay lets us read. */
const CONFIRMED_MS = 8_000;
/** Later ends of stored events say little about what the relay had at the time of the question. */
const PROMPT_MS = 60_000;

const FIRST_RETRY_MS = 15_000;
const LONGEST_RETRY_MS = 300_000;
/** This often it is seen whether a rest has lost its reason. */
const LOOK_MS = 5_000;

/** Everything is asked for again after so long, in case a relay learned of an old event late. */
const WHOLE_AFTER_MS = 900_000;
/** All rooms lose their connections in the same moment, and each has a time of its own for this. */
const WHOLE_SPREAD_MS = 900_000;
const OVERLAP_SECONDS = 900;

/** Private messages travel in wraps whose dates lie up to two days back on purpose. */
const GIFT_WRAP = 1059;

/** Until when a request that failed is not repeated, unless its reason is gone. */
type Rest = { readonly until: number; isPointless(): boolean };

const NO_REST: Rest = { until: 0, isPointless: () => true };

/** What one subscription asks of one relay: on each new connection, and again while the relay owes an answer. */
export class StandingRequest {
  /** What the relay's last answer says about reading there. */
  evidence: ReadEvidence | null = null;

  readonly #needs: StandingRequestNeeds;
  #endTurn = (_answered: boolean) => {};
  #endRequest = () => {};
  #stopTimer = () => {};
  #refusedForGood = false;
  /** Requests that the relay ended or never answered, since it last answered one. */
  #failures = 0;
  #rest = NO_REST;
  /** When the last answered request began. */
  #caughtUpAt = 0;
  /** Before then it is enough to ask for what is new. */
  #wholeDue = Number.NEGATIVE_INFINITY;

  constructor(needs: StandingRequestNeeds) {
    this.#needs = needs;
  }

  /** Whether a connection would be of any use. */
  get wanted(): boolean {
    return !this.#refusedForGood;
  }

  /** `unansweredFrom`: when a relay that has said nothing since was asked first. */
  ask(link: RelayLink, unansweredFrom?: number): void {
    if (!link.client || this.#refusedForGood) return; // the next connection brings the question along
    const { clock, urgency } = this.#needs;
    const now = clock.steadyMs();
    const rest = this.#rest.isPointless() ? 0 : this.#rest.until - now;
    if (rest > 0) {
      this.#later(() => this.ask(link), Math.min(rest, LOOK_MS));
      return;
    }
    this.#stopTimer();
    this.#endTurn(false);
    const turns = link.backoff.turnsAt(link.url);
    const question = {
      urgency,
      // whoever waited for their turn begins anew: that was no silence of the relay
      ask: () => this.#send(link, clock.steadyMs() === now ? unansweredFrom : undefined),
    };
    this.#endTurn = (answered) => turns.end(question, answered);
    turns.take(question);
  }

  /** Asks no more until it is told to. What the relay refused may be asked again then. */
  stop(): void {
    this.#stopTimer();
    this.#endTurn(false);
    this.#endRequest();
    this.#refusedForGood = false;
    this.#failures = 0;
    this.#rest = NO_REST;
  }

  #send(link: RelayLink, unansweredFrom?: number): void {
    const { client } = link;
    if (!client) {
      this.#endTurn(false);
      return;
    }
    const { clock, filters, onEvent, onAnswered } = this.#needs;
    const startedAt = clock.steadyMs();
    const first = unansweredFrom ?? startedAt;
    // by the time of day as it is now: somebody may have corrected it since
    const caughtUp = Math.floor((clock.nowMs() - (startedAt - this.#caughtUpAt)) / 1000);
    const narrowed = startedAt < this.#wholeDue && narrowFilters(filters, caughtUp - OVERLAP_SECONDS);
    const endPrevious = this.#endRequest;
    let heardAt = startedAt;
    let isStored = true;
    const watch = () => {
      const patience = heardAt === startedAt ? SILENCE_MS : GIVE_UP_MS;
      const left = heardAt + patience - clock.steadyMs();
      if (left > 0) this.#later(watch, left);
      else if (clock.steadyMs() - first < GIVE_UP_MS) this.ask(link, first);
      else this.#unanswered(link, first);
    };
    this.#later(watch, SILENCE_MS);

    this.#endRequest = client.request(narrowed || filters, {
      onEvent: (event) => {
        heardAt = clock.steadyMs();
        onEvent(event, isStored);
      },
      onStoredEnd: () => {
        isStored = false;
        const took = clock.steadyMs() - startedAt;
        this.#stopTimer();
        this.#endTurn(true);
        this.#failures = 0;
        if (took < CONFIRMED_MS) this.evidence = 'confirmed';
        if (took < PROMPT_MS) {
          this.#caughtUpAt = startedAt;
          if (!narrowed) this.#wholeDue = startedAt + WHOLE_AFTER_MS + this.#needs.random() * WHOLE_SPREAD_MS;
        }
        if (narrowed) this.#later(() => this.ask(link), this.#wholeDue - clock.steadyMs());
        onAnswered(true);
      },
      onClosed: (reason) => {
        this.#stopTimer();
        this.#endTurn(false);
        if (reason !== undefined) this.#refused(link, reason);
        onAnswered(false);
      },
    });
    endPrevious(); // only now, so that no event falls between the two
  }

  #refused(link: RelayLink, reason: string): void {
    this.evidence = readEvidenceOf(reason) ?? this.evidence;
    this.#refusedForGood = refusesForGood(reason, this.#needs.hasIdentity());
    // a relay that asked for a pause says by that when to ask again
    if (!isRateLimited(reason)) this.#restWhile(() => true);
    this.ask(link);
  }

  /** A relay that was away is asked once it is back. One that answers others, and not this question, is left alone. */
  #unanswered(link: RelayLink, first: number): void {
    const { client } = link;
    const wasAway = link.silentSince(first);
    this.#restWhile(() => link.client === client && (!wasAway || link.silentSince(first)));
    this.ask(link);
  }

  #restWhile(hasReason: () => boolean): void {
    const { clock, random } = this.#needs;
    this.#failures += 1;
    const until = clock.steadyMs() + resubscribeDelay(this.#failures, random());
    this.#rest = { until, isPointless: () => !hasReason() };
  }

  #later(run: () => void, milliseconds: number): void {
    this.#stopTimer();
    this.#stopTimer = this.#needs.clock.later(run, milliseconds);
  }
}

/** Milliseconds after the relay ended a request for the nth time. `fraction` spreads them. */
export const resubscribeDelay = (failures: number, fraction: number): number =>
  Math.round(backoffDelay(failures, FIRST_RETRY_MS, LONGEST_RETRY_MS) * (0.8 + 0.4 * fraction));

/**
 * After a short interruption only what is new is asked for. A relay applies `since` to new events too, and a message that
 * somebody wrote offline carries its old date: so each narrowed filter stands beside the whole one, which asks for nothing
 * stored. Null when there is nothing to narrow, or when the question would not travel as one any more.
 */
function narrowFilters(filters: readonly Filter[], since: number): readonly Filter[] | null {
  const canWait = ({ since: from, kinds, limit }: Filter) =>
    from !== undefined && from < since && limit !== 0 && kinds && !kinds.includes(GIFT_WRAP);
  const waiting = filters.filter(canWait);
  if (waiting.length === 0 || filters.length + waiting.length > MOST_FILTERS) return null;
  const onlyNew = filters.map((filter) => (canWait(filter) ? { ...filter, since } : filter));
  return [...onlyNew, ...waiting.map((filter) => ({ ...filter, limit: 0 }))];
}
