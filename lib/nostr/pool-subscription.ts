import type { Filter, NostrEvent } from './event.ts';
import type { EventCheck } from './event-verifier.ts';
import type { RelayClient } from './relay-client.ts';
import type { RelayNeeds } from './relay-link.ts';
import { StandingRequest } from './standing-request.ts';

export type PoolSubscriptionNeeds = Pick<RelayNeeds, 'clock' | 'random'> & {
  readonly filters: readonly Filter[];
  readonly verify: EventCheck;
  /** Runs work in order, without blocking the page for long. */
  readonly inSlices: (work: () => void) => void;
  readonly onEvent: (event: NostrEvent, source: string) => void;
  readonly onStoredEnd: (() => void) | undefined;
};

/** Nobody waits longer than this for the slowest relay. */
const LONGEST_WAIT_MS = 8_000;
const MOST_SEEN = 8_192;

/** One question to several relays. Their answers become one stream: verified, and each event once. */
export class PoolSubscription {
  readonly #needs: PoolSubscriptionNeeds;
  readonly #requests = new Map<string, StandingRequest>();
  readonly #seen = new Set<string>();
  /** The relays whose stored events are still awaited. */
  readonly #owing = new Set<string>();
  #stopDeadline = () => {};
  #ended = false;

  constructor(needs: PoolSubscriptionNeeds) {
    this.#needs = needs;
  }

  /** Names the relays, each of which is asked once it is connected. Their stored events end anew. */
  start(urls: readonly string[]): void {
    for (const url of this.#requests.keys()) if (!urls.includes(url)) this.#requests.delete(url);
    for (const url of urls) {
      this.#owing.add(url);
      if (!this.#requests.has(url)) this.#requests.set(url, this.#requestFor(url));
    }
    this.#stopDeadline = this.#needs.clock.later(() => {
      this.#owing.clear();
      this.#needs.onStoredEnd?.();
    }, LONGEST_WAIT_MS);
  }

  ask(url: string, client: RelayClient): void {
    this.#requests.get(url)?.ask(client);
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
    const { clock, random, filters, inSlices } = this.#needs;
    return new StandingRequest({
      clock,
      random,
      filters,
      onEvent: (event) => {
        if (!this.#seen.has(event.id)) inSlices(() => this.#receive(event, url));
      },
      onAnswered: () => inSlices(() => this.#answered(url)), // behind the events that still wait
    });
  }

  #receive(event: NostrEvent, url: string): void {
    // seen is what was verified: a forged copy from one relay must not hide the real event of another
    if (this.#ended || this.#seen.has(event.id) || !this.#needs.verify(event)) return;
    this.#seen.add(event.id);
    if (this.#seen.size > MOST_SEEN) this.#seen.delete(this.#seen.values().next().value ?? '');
    this.#needs.onEvent(event, url);
  }

  #answered(url: string): void {
    if (this.#ended || !this.#owing.delete(url) || this.#owing.size > 0) return;
    this.#stopDeadline();
    this.#needs.onStoredEnd?.();
  }
}
