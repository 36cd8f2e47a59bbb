import type { Clock } from '../flow/clock.ts';
import type { Filter, NostrEvent } from './event.ts';
import { backoffDelay } from './relay-backoff.ts';
import type { RelayLink } from './relay-link.ts';
import { isRateLimited, type ReadEvidence, readEvidenceOf, refusesForGood } from './relay-texts.ts';

export type StandingRequestNeeds = {
  readonly clock: Clock;
  /** A fraction below 1. */
  random(): number;
  readonly filters: readonly Filter[];
  /** Whether this pool can say to the relay who it is. */
  hasIdentity(): boolean;
  onEvent(event: NostrEvent): void;
  /** Nothing more is to be waited for: all stored events came, or the relay ended the request. */
  onAnswered(): void;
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

/** Everything is asked for again this often, in case a relay learned of an old event late. */
const WHOLE_EVERY_MS = 900_000;
const OVERLAP_SECONDS = 900;

/** Private messages travel in wraps whose dates lie up to two days back on purpose. */
const GIFT_WRAP = 1059;

/** What one subscription asks of one relay: on each new connection, and again while the relay owes an answer. */
export class StandingRequest {
  /** What the relay's last answer says about reading there. */
  evidence: ReadEvidence | null = null;

  readonly #needs: StandingRequestNeeds;
  #endRequest = () => {};
  #stopTimer = () => {};
  #refusedForGood = false;
  /** Requests that the relay ended or never answered, since it last answered one. */
  #failures = 0;
  #askAgainAt = 0;
  /** When the last answered request began, in whole seconds. */
  #caughtUp = 0;
  /** The same for the last one that asked for everything, in milliseconds. */
  #wholeAt = Number.NEGATIVE_INFINITY;

  constructor(needs: StandingRequestNeeds) {
    this.#needs = needs;
  }

  /** Whether a connection would be of any use. */
  get wanted(): boolean {
    return !this.#refusedForGood;
  }

  ask(link: RelayLink): void {
    this.#ask(link, this.#needs.clock.nowMs());
  }

  /** Asks no more until it is told to. What the relay refused may be asked again then. */
  stop(): void {
    this.#stopTimer();
    this.#endRequest();
    this.#refusedForGood = false;
    this.#failures = 0;
    this.#askAgainAt = 0;
  }

  #ask(link: RelayLink, first: number): void {
    const { client } = link;
    if (!client || this.#refusedForGood) return; // the next connection brings the question along
    const { clock, filters, onEvent, onAnswered } = this.#needs;
    const startedAt = clock.nowMs();
    const pause = Math.max(this.#askAgainAt, link.backoff.readHeldUntil(link.url)) - startedAt;
    if (pause > 0) {
      this.#later(() => this.ask(link), pause);
      return;
    }

    const wholeDue = this.#wholeAt + WHOLE_EVERY_MS;
    const asked = startedAt < wholeDue ? narrowFilters(filters, this.#caughtUp - OVERLAP_SECONDS) : filters;
    const endPrevious = this.#endRequest;
    let heardAt = startedAt;
    const watch = () => {
      const patience = heardAt === startedAt ? SILENCE_MS : GIVE_UP_MS;
      const left = heardAt + patience - clock.nowMs();
      if (left > 0) this.#later(watch, left);
      else if (clock.nowMs() - first < GIVE_UP_MS) this.#ask(link, first);
      else this.#askLater(link);
    };
    this.#later(watch, SILENCE_MS);

    this.#endRequest = client.request(asked, {
      onEvent: (event) => {
        heardAt = clock.nowMs();
        onEvent(event);
      },
      onStoredEnd: () => {
        const took = clock.nowMs() - startedAt;
        this.#stopTimer();
        this.#failures = 0;
        if (took < CONFIRMED_MS) this.evidence = 'confirmed';
        if (took < PROMPT_MS) {
          this.#caughtUp = Math.floor(startedAt / 1000);
          if (asked === filters) this.#wholeAt = startedAt;
        }
        if (asked !== filters) this.#later(() => this.ask(link), wholeDue - clock.nowMs());
        onAnswered();
      },
      onClosed: (reason) => {
        this.#stopTimer();
        if (reason !== undefined) this.#refused(link, reason);
        onAnswered();
      },
    });
    endPrevious(); // only now, so that no event falls between the two
  }

  #refused(link: RelayLink, reason: string): void {
    this.evidence = readEvidenceOf(reason) ?? this.evidence;
    this.#refusedForGood = refusesForGood(reason, this.#needs.hasIdentity());
    if (isRateLimited(reason))
      this.ask(link); // waits for the end of the pause that the relay asked for
    else this.#askLater(link);
  }

  #askLater(link: RelayLink): void {
    this.#failures += 1;
    this.#askAgainAt = this.#needs.clock.nowMs() + resubscribeDelay(this.#failures, this.#needs.random());
    this.ask(link);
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
 * stored. Gives the same list when there is nothing to narrow.
 */
function narrowFilters(filters: readonly Filter[], since: number): readonly Filter[] {
  const canWait = ({ since: from, kinds }: Filter) =>
    from !== undefined && from < since && kinds && !kinds.includes(GIFT_WRAP);
  if (!filters.some(canWait)) return filters;
  const onlyNew = filters.map((filter) => (canWait(filter) ? { ...filter, since } : filter));
  return [...onlyNew, ...filters.filter(canWait).map((filter) => ({ ...filter, limit: 0 }))];
}
