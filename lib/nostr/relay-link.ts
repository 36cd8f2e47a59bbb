import type { Clock } from '../flow/clock.ts';
import { closedByUs, type OpenSocket, RelayClient, RelayFailure } from './relay-client.ts';

export type RelayState = 'idle' | 'connecting' | 'connected' | 'disconnected';

/** The world as relays are reached through it. */
export type RelayNeeds = {
  readonly openSocket: OpenSocket;
  readonly clock: Clock;
  /** A fraction below 1. */
  random(): number;
};

export type RelayLinkNeeds = RelayNeeds & {
  readonly url: string;
  /** Whether a lost connection is dialled again. Publications that wait for one are reason enough. */
  wanted(): boolean;
  onChange(link: RelayLink): void;
};

type Waiter = { readonly reached: (client: RelayClient) => void; readonly gone: (failure: RelayFailure) => void };

const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 30_000;

/** Keeps one relay in reach: one connection after the other, with growing pauses while it fails. */
export class RelayLink {
  readonly url: string;
  state: RelayState = 'idle';

  readonly #needs: RelayLinkNeeds;
  readonly #waiting = new Set<Waiter>();
  #client: RelayClient | null = null;
  #failures = 0;
  #lastFailure = new RelayFailure('connect-timeout');
  #stopPause: (() => void) | null = null;

  constructor(needs: RelayLinkNeeds) {
    this.#needs = needs;
    this.url = needs.url;
  }

  /** The open connection, or null. */
  get client(): RelayClient | null {
    return this.#client?.open ? this.#client : null;
  }

  /** Dials, unless that is under way or the relay is left in peace after a failure. */
  connect(): void {
    if (!this.#client && !this.#stopPause) this.#dial();
  }

  /** For what a person waits for: dials at once, and the next pauses begin short again. */
  hurry(): void {
    this.#failures = 0;
    this.#endPause();
    this.connect();
  }

  /** The connection as soon as there is one. Fails with the reason of the last attempt when time is up. */
  reach(untilMs: number): Promise<RelayClient> {
    const { clock } = this.#needs;
    return new Promise((resolve, reject) => {
      const done = () => {
        stopWaiting();
        this.#waiting.delete(waiter);
      };
      const waiter: Waiter = {
        reached: (client) => {
          done();
          resolve(client);
        },
        gone: (failure) => {
          done();
          reject(failure);
        },
      };
      const stopWaiting = clock.later(() => waiter.gone(this.#lastFailure), untilMs - clock.nowMs());
      this.#waiting.add(waiter);
      this.connect();
    });
  }

  close(): void {
    const client = this.#client;
    this.#client = null;
    this.#endPause();
    client?.close();
    for (const waiter of this.#waiting) waiter.gone(closedByUs());
  }

  #dial(): void {
    const { url, openSocket, clock } = this.#needs;
    const client = new RelayClient({
      url,
      openSocket,
      clock,
      onOpen: () => {
        this.#change('connected');
        for (const waiter of this.#waiting) waiter.reached(client);
      },
      onEnd: (failure) => this.#lost(client, failure),
    });
    this.#client = client;
    this.#change('connecting');
  }

  #lost(client: RelayClient, failure: RelayFailure): void {
    if (client !== this.#client) return;
    this.#client = null;
    this.#lastFailure = failure;
    // one that lets us in and says nothing is as good as one that does not answer
    this.#failures = client.answered ? 0 : this.#failures + 1;
    this.#stopPause = this.#needs.clock.later(() => {
      this.#stopPause = null;
      if (this.#waiting.size > 0 || this.#needs.wanted()) this.#dial();
    }, this.#pause());
    this.#change('disconnected');
  }

  /** Spread, so that not everybody comes back at once after a relay's restart. */
  #pause(): number {
    const growing = FIRST_PAUSE_MS * 2 ** Math.max(0, this.#failures - 1);
    return Math.min(growing, LONGEST_PAUSE_MS) * (0.5 + this.#needs.random());
  }

  #endPause(): void {
    this.#stopPause?.();
    this.#stopPause = null;
  }

  #change(state: RelayState): void {
    this.state = state;
    this.#needs.onChange(this);
  }
}
