import type { Filter, NostrEvent } from './event.ts';
import type { RelayClient } from './relay-client.ts';
import type { RelayNeeds } from './relay-link.ts';

export type StandingRequestNeeds = Pick<RelayNeeds, 'clock' | 'random'> & {
  readonly filters: readonly Filter[];
  onEvent(event: NostrEvent): void;
  /** Nothing more is to be waited for: all stored events came, or the relay ended the request. */
  onAnswered(): void;
};

/** A relay that says nothing may have lost the request. */
const SILENCE_MS = 5_000;
/** After so much silence the relay is left in peace for a while. */
const GIVE_UP_MS = 20_000;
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
  readonly #needs: StandingRequestNeeds;
  #endRequest = () => {};
  #stopTimer = () => {};
  #refusals = 0;
  /** When the last answered request began, in whole seconds. */
  #caughtUp = 0;
  /** The same for the last one that asked for everything, in milliseconds. */
  #wholeAt = Number.NEGATIVE_INFINITY;

  constructor(needs: StandingRequestNeeds) {
    this.#needs = needs;
  }

  ask(client: RelayClient): void {
    this.#ask(client, this.#needs.clock.nowMs());
  }

  stop(): void {
    this.#stopTimer();
    this.#endRequest();
  }

  #ask(client: RelayClient, first: number): void {
    if (!client.open) return; // the next connection brings the question along
    const { clock, filters, onEvent, onAnswered } = this.#needs;
    const startedAt = clock.nowMs();
    const wholeDue = this.#wholeAt + WHOLE_EVERY_MS;
    const asked = startedAt < wholeDue ? narrowFilters(filters, this.#caughtUp - OVERLAP_SECONDS) : filters;
    const endPrevious = this.#endRequest;
    let silent = true;
    this.#later(() => {
      if (clock.nowMs() - first < GIVE_UP_MS) this.#ask(client, first);
      else this.#retry(client);
    }, SILENCE_MS);

    this.#endRequest = client.request(asked, {
      onEvent: (event) => {
        if (silent) this.#stopTimer();
        silent = false;
        onEvent(event);
      },
      onStoredEnd: () => {
        silent = false;
        this.#stopTimer();
        this.#refusals = 0;
        if (clock.nowMs() - startedAt < PROMPT_MS) {
          this.#caughtUp = Math.floor(startedAt / 1000);
          if (asked === filters) this.#wholeAt = startedAt;
        }
        if (asked !== filters) this.#later(() => this.ask(client), wholeDue - clock.nowMs());
        onAnswered();
      },
      onClosed: () => {
        this.#stopTimer();
        if (client.open) this.#retry(client);
        onAnswered();
      },
    });
    endPrevious(); // only now, so that no event falls between the two
  }

  #retry(client: RelayClient): void {
    this.#refusals += 1;
    const pause = Math.min(FIRST_RETRY_MS * 2 ** (this.#refusals - 1), LONGEST_RETRY_MS);
    this.#later(() => this.ask(client), pause * (0.8 + 0.4 * this.#needs.random()));
  }

  #later(run: () => void, milliseconds: number): void {
    this.#stopTimer();
    this.#stopTimer = this.#needs.clock.later(run, milliseconds);
  }
}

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
