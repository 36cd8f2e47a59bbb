import { type Clock, nowSeconds, type Seconds } from '../flow/clock.ts';
import type { Filter, NostrEvent } from './event.ts';
import { backoffDelay } from './relay-backoff.ts';
import { MOST_FILTERS } from './relay-client.ts';
import type { RelayLink } from './relay-link.ts';
import { isRateLimited, type ReadEvidence, readEvidenceOf, refusesForGood } from './relay-texts.ts';
import type { Urgency } from './relay-turns.ts';
import { type Gap, StoredAnswer } from './stored-answer.ts';
import type { NewSince } from './transport.ts';

export type StandingRequestNeeds = {
  readonly clock: Clock;
  /** Returns a fraction from 0 up to, but not including, 1. */
  random(): number;
  readonly filters: readonly Filter[];
  readonly newSince: NewSince | undefined;
  /** Runs the work once the subscriber has all events that have come until now. */
  afterEvents(work: () => void): void;
  urgency(): Urgency;
  /** Whether this pool can authenticate at the relay. */
  hasIdentity(): boolean;
  /** `isStored`: the event belongs to the relay's answer, and was not published just now. */
  onEvent(event: NostrEvent, isStored: boolean): void;
  /**
   * Called when nothing more will come: the relay has sent all stored events (`isWhole`), or it ended the request. `gap` is what
   * it may have left out, because it returns only so many at once.
   */
  onAnswered(isWhole: boolean, gap: Gap | null): void;
};

/** A relay that stays silent for this long may have lost the request. */
const SILENCE_MS = 5_000;
/** A relay that stops in the middle of its answer may only be slow. After this much silence in all it gets a pause. */
const GIVE_UP_MS = 20_000;
/** An answer within this time shows that the relay allows reading. */
const CONFIRMED_MS = 8_000;
/** An end of stored events that comes later than this says little about what the relay held when it was asked. */
const PROMPT_MS = 60_000;

const FIRST_RETRY_MS = 15_000;
const LONGEST_RETRY_MS = 300_000;
/** How often the request checks whether its pause still has a reason. */
const LOOK_MS = 5_000;

/** After this time all stored events are requested again, because a relay may have received an old event late. */
const WHOLE_AFTER_MS = 900_000;
/** All rooms lose their connections in the same moment, so each waits a random part of this time as well. */
const WHOLE_SPREAD_MS = 900_000;
const OVERLAP_SECONDS = 900;

/** Private messages travel in wraps that are dated up to two days back on purpose. */
const GIFT_WRAP = 1059;

/** A failed request is not repeated until this time, unless the reason of the pause is gone. */
type Rest = { readonly until: number; isPointless(): boolean };

const NO_REST: Rest = { until: 0, isPointless: () => true };

/** What one subscription requests from one relay: on each new connection, and again while the relay owes an answer. */
export class StandingRequest {
  /** What the relay's last answer says about reading there. */
  evidence: ReadEvidence | null = null;
  /** When the relay was first asked for the answer that it owes, in steady milliseconds. Null while the request waits for its turn. */
  askedAt: number | null = null;

  readonly #needs: StandingRequestNeeds;
  #endTurn = (_answered: boolean) => {};
  #endRequest = () => {};
  #stopTimer = () => {};
  #refusedForGood = false;
  /** How many requests the relay has ended or never answered since its last answer. */
  #failures = 0;
  #rest = NO_REST;
  /** When the last answered request began. */
  #caughtUpAt = 0;
  /** Before this time it is enough to request new events. */
  #wholeDue = Number.NEGATIVE_INFINITY;
  /** For each filter, the second from which on the relay may have something new. */
  #newSince: readonly (Seconds | undefined)[] = [];

  constructor(needs: StandingRequestNeeds) {
    this.#needs = needs;
  }

  /** Whether a connection to the relay would be useful. */
  get wanted(): boolean {
    return !this.#refusedForGood;
  }

  /** `unansweredFrom`: when this request was first sent to a relay that has been silent since. */
  ask(link: RelayLink, unansweredFrom?: number): void {
    if (!link.client || this.#refusedForGood) return; // the next connection repeats the request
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
      // a request that waited for its turn measures the relay's silence from now on
      ask: () => this.#send(link, clock.steadyMs() === now ? unansweredFrom : undefined),
    };
    this.#endTurn = (answered) => turns.end(question, answered);
    turns.take(question);
  }

  /** Sends no more requests until the next `ask`. A request that the relay refused may then be repeated. */
  stop(): void {
    this.askedAt = null;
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
    this.askedAt = first;
    const whole = filters.map((filter, index) => moveOn(filter, nowSeconds(clock), this.#newSince[index]));
    const caughtUp = this.#dateOf(this.#caughtUpAt);
    const narrowed = startedAt < this.#wholeDue && narrowFilters(whole, caughtUp - OVERLAP_SECONDS);
    const asked = narrowed || whole;
    const answer = new StoredAnswer(asked);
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

    this.#endRequest = client.request(asked, {
      onEvent: (event) => {
        heardAt = clock.steadyMs();
        if (isStored) answer.add(event);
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
          if (!narrowed) this.#hasAll(startedAt);
        }
        if (narrowed) this.#later(() => this.ask(link), this.#wholeDue - clock.steadyMs());
        onAnswered(true, answer.gap);
      },
      onClosed: (reason) => {
        this.#stopTimer();
        this.#endTurn(false);
        if (reason !== undefined) this.#refused(link, reason);
        onAnswered(false, null);
      },
    });
    endPrevious(); // only now, so that no event falls between the two requests
  }

  /** The relay has answered a request for everything that began at that time. */
  #hasAll(startedAt: number): void {
    const { random, newSince, afterEvents } = this.#needs;
    this.#wholeDue = startedAt + WHOLE_AFTER_MS + random() * WHOLE_SPREAD_MS;
    const askedAt = this.#dateOf(startedAt);
    afterEvents(() => {
      this.#newSince = newSince?.(askedAt) ?? [];
    });
  }

  /** Uses the present time of day, because the person may have corrected it since. */
  #dateOf(steadyMs: number): Seconds {
    const { clock } = this.#needs;
    return Math.floor((clock.nowMs() - (clock.steadyMs() - steadyMs)) / 1000);
  }

  #refused(link: RelayLink, reason: string): void {
    this.evidence = readEvidenceOf(reason) ?? this.evidence;
    this.#refusedForGood = refusesForGood(reason, this.#needs.hasIdentity());
    // a relay that asked for a pause has thereby said when to ask again
    if (!isRateLimited(reason)) this.#restWhile(() => true);
    this.ask(link);
  }

  /** A relay that was away is asked once it is back. One that answers other requests, but not this one, gets a pause. */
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

/** The wait in milliseconds after the relay has ended a request for the nth time. `fraction` makes it random. */
export const resubscribeDelay = (failures: number, fraction: number): number =>
  Math.round(backoffDelay(failures, FIRST_RETRY_MS, LONGEST_RETRY_MS) * (0.8 + 0.4 * fraction));

/** A date that lies ahead comes from a time when this computer's clock was wrong, and would leave out what is new. */
const moveOn = (filter: Filter, now: Seconds, since: Seconds = 0): Filter =>
  since > (filter.since ?? 0) && since <= now ? { ...filter, since } : filter;

/**
 * After a short interruption only new events are requested. Relays apply `since` to new events too, and a message that was
 * written offline has its old date: so each narrowed filter stands beside the original one, which then requests no stored
 * events. Null when there is nothing to narrow, or when the request would no longer fit into one.
 */
function narrowFilters(filters: readonly Filter[], since: Seconds): readonly Filter[] | null {
  const canWait = ({ since: from, kinds, limit }: Filter) =>
    from !== undefined && from < since && limit !== 0 && kinds && !kinds.includes(GIFT_WRAP);
  const waiting = filters.filter(canWait);
  if (waiting.length === 0 || filters.length + waiting.length > MOST_FILTERS) return null;
  const onlyNew = filters.map((filter) => (canWait(filter) ? { ...filter, since } : filter));
  return [...onlyNew, ...waiting.map((filter) => ({ ...filter, limit: 0 }))];
}
