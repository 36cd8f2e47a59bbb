import type { Clock } from '../flow/clock.ts';
import type { ChecksAhead } from './checks-ahead.ts';
import type { Verdict } from './clock-doubt.ts';
import { backoffDelay, type DialLease, RelayBackoff } from './relay-backoff.ts';
import { closedByUs, type OpenSocket, RelayClient, RelayFailure } from './relay-client.ts';
import { isRateLimited, isRateLimitNotice, PAUSED, tooManySubscriptions } from './relay-texts.ts';

export type RelayState = 'idle' | 'connecting' | 'connected' | 'disconnected';

/** Connections that several pools use together. */
export type SharedSockets = {
  readonly openSocket: OpenSocket;
  /** When the relay last said anything on any of them; 0 when it never did. */
  lastHeard(url: string): number;
  /** Ends those on which it has said nothing since then. */
  condemnQuiet(url: string, sinceMs: number): void;
};

/** The world as relays are reached through it. */
export type RelayNeeds = {
  readonly openSocket: OpenSocket;
  readonly clock: Clock;
  /** A fraction below 1. */
  random(): number;
  /** What the page remembers of relays that fail. Without it nobody else's experience counts. */
  readonly backoff?: RelayBackoff;
  /** Other threads of the page, which check events while these wait for their turn. */
  readonly checksAhead?: ChecksAhead;
  /** Told what each relay makes of what is published. */
  readonly onVerdict?: Verdict;
  /** Lost connections come back spread over this time, so that a relay's restart does not bring everybody at once. */
  readonly reconnectJitterMs?: number;
};

export type RelayLinkNeeds = RelayNeeds & {
  readonly url: string;
  /** Given when `openSocket` is theirs. */
  readonly sharedSockets?: SharedSockets | undefined;
  /** How long a dial may take, for relays to which a person has to approve it. */
  readonly approvalMs?: number | undefined;
  /** Whether a lost connection is dialled again. Publications that wait for one are reason enough. */
  wanted(): boolean;
  onChange(link: RelayLink): void;
};

/** What is remembered of a relay for the person who looks at it. Times are milliseconds since 1970. */
export type RelayRecord = {
  readonly lastConnectedAt?: number | undefined;
  readonly lastError?: string | undefined;
  readonly lastPublishedAt?: number | undefined;
  readonly publishLatencyMs?: number | undefined;
  /** Kinds that the relay acknowledged and did not return when asked. */
  readonly unreturned?: readonly number[] | undefined;
};

type Waiter = { readonly reached: (client: RelayClient) => void; readonly gone: (failure: RelayFailure) => void };

const RECONNECT_JITTER_MS = 5_000;

/** While a person waits for something to be sent. */
const FIRST_URGENT_PAUSE_MS = 1_000;
const LATER_URGENT_PAUSE_MS = 3_000;

const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 15_000;

/** Keeps one relay in reach: one connection after the other, with growing pauses while it fails. */
export class RelayLink {
  readonly url: string;
  readonly backoff: RelayBackoff;
  state: RelayState = 'idle';
  record: RelayRecord = {};

  readonly #needs: RelayLinkNeeds;
  readonly #waiting = new Set<Waiter>();
  readonly #resting = new Set<() => void>();
  #client: RelayClient | null = null;
  #lease: DialLease | null = null;
  #failures = 0;
  #lastFailure = new RelayFailure('skipped');
  #barred = false;
  #closed = false;
  #stopPause: (() => void) | null = null;

  constructor(needs: RelayLinkNeeds) {
    this.#needs = needs;
    this.url = needs.url;
    this.backoff = needs.backoff ?? new RelayBackoff(needs.clock);
  }

  /** The open connection, or null. */
  get client(): RelayClient | null {
    return this.#client?.open ? this.#client : null;
  }

  get closed(): boolean {
    return this.#closed;
  }

  /** Whether the relay may not be dialled at all. */
  get barred(): boolean {
    return this.#barred;
  }

  /** Whether others use its connections as well. */
  get shared(): boolean {
    return this.#needs.sharedSockets !== undefined;
  }

  /** How long a dial may take because a person has to approve it; else 0. */
  get approvalMs(): number {
    return this.#needs.approvalMs ?? 0;
  }

  /** When the relay last said anything, or was dialled. */
  get heardAt(): number {
    return Math.max(this.#client?.heardAt ?? 0, this.#client?.dialledAt ?? 0);
  }

  note(change: RelayRecord): void {
    this.record = { ...this.record, ...change };
  }

  /** For whoever wants something of the relay now: dials it as soon as the page's experience with it allows. */
  connect(): void {
    if (this.#client) return;
    this.#endPause();
    this.#dial();
  }

  /**
   * The connection as soon as there is one. Pauses begin short again, because somebody waits. Fails with the reason of the last
   * attempt when time is up.
   */
  reach(untilMs: number): Promise<RelayClient> {
    if (this.client) return Promise.resolve(this.client);
    return new Promise((resolve, reject) => {
      const { clock } = this.#needs;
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
      const stopWaiting = clock.later(() => waiter.gone(this.#lastFailure), untilMs - clock.steadyMs());
      this.#waiting.add(waiter);
      if (this.#barred || this.#closed) return waiter.gone(this.#lastFailure);
      this.#failures = 0;
      this.connect();
    });
  }

  /** Resolves after the pause, or as soon as this link ends. */
  rest(milliseconds: number): Promise<void> {
    if (this.#closed) return Promise.resolve();
    return new Promise((resolve) => {
      const rested = () => {
        stopPause();
        this.#resting.delete(rested);
        resolve();
      };
      const stopPause = this.#needs.clock.later(rested, milliseconds);
      this.#resting.add(rested);
    });
  }

  /** Whether there is a connection on which nothing has come since then. */
  silentSince(milliseconds: number): boolean {
    const { sharedSockets, url } = this.#needs;
    const heardAt = Math.max(this.client?.heardAt ?? Number.POSITIVE_INFINITY, sharedSockets?.lastHeard(url) ?? 0);
    return heardAt < milliseconds;
  }

  /** Such a connection is dead, whatever its socket says. Without it the relay can be dialled anew. */
  endSilent(sinceMs: number, reason = new RelayFailure('closed')): void {
    if (!this.silentSince(sinceMs)) return;
    this.#client?.close(reason);
    this.#needs.sharedSockets?.condemnQuiet(this.url, sinceMs);
  }

  /** The relay is not dialled any more on this link, and the person reads why. */
  bar(reason: string): void {
    this.#barred = true;
    this.note({ lastError: reason });
    this.#lastFailure = new RelayFailure('refused', reason);
    this.#hangUp(new RelayFailure('closed'));
    this.#change('disconnected');
  }

  /** Ends what only waits for the relay. A connection that stands may still bring answers. */
  halt(): void {
    if (!this.client) {
      this.close();
      if (this.state === 'connecting') this.state = 'disconnected';
    }
    for (const rested of this.#resting) rested();
  }

  close(): void {
    this.#closed = true;
    this.#lastFailure = closedByUs();
    this.#hangUp(this.#lastFailure);
  }

  #hangUp(reason: RelayFailure): void {
    const client = this.#client;
    this.#client = null;
    this.#endPause();
    this.#endLease();
    client?.close(reason);
    for (const waiter of this.#waiting) waiter.gone(this.#lastFailure);
    for (const rested of this.#resting) rested();
  }

  #dial(): void {
    if (this.#barred || this.#closed) return;
    const { url, openSocket, clock, onVerdict, approvalMs: connectMs } = this.#needs;
    this.#lease = this.backoff.reserve(url);
    if (!this.#lease) {
      this.#redialLater();
      return;
    }
    const client = new RelayClient({
      url,
      openSocket,
      clock,
      connectMs,
      onOpen: () => {
        this.#endLease();
        this.note({ lastConnectedAt: clock.nowMs(), lastError: undefined });
        this.#change('connected');
        for (const waiter of this.#waiting) waiter.reached(client);
      },
      onAnswer: () => this.backoff.answered(url),
      onVerdict: (event, refusal) => {
        this.backoff.messageAnswered(url, event.id);
        onVerdict?.(url, event, refusal);
      },
      onWords: (frame, text) => this.#hear(frame, text),
      onEnd: (failure) => this.#lost(client, failure),
    });
    this.#client = client;
    this.#change('connecting');
  }

  #lost(client: RelayClient, failure: RelayFailure): void {
    if (client !== this.#client) return;
    this.#client = null;
    this.#lastFailure = failure;
    if (client.answered) {
      this.#failures = 0;
    } else {
      // one that lets us in and says nothing is as good as one that does not answer
      this.#failures += 1;
      this.backoff.failedDial(this.url, this.#lease ?? undefined);
      this.#lease = null;
    }
    // shared lines tell it themselves: they are older than those who use them
    if (failure.kind === 'closed' && !this.shared) this.backoff.lineLost(this.url, client.dialledAt);
    if (failure.kind.startsWith('connect')) this.note({ lastError: 'Connection failed' });
    this.#redialLater();
    this.#change('disconnected');
  }

  #redialLater(): void {
    this.#stopPause = this.#needs.clock.later(() => {
      this.#stopPause = null;
      if (this.#waiting.size > 0 || this.#needs.wanted()) this.#dial();
    }, this.#pause());
  }

  #pause(): number {
    const { clock, random, reconnectJitterMs = RECONNECT_JITTER_MS } = this.#needs;
    const peace = this.backoff.retryAt(this.url) - clock.steadyMs();
    if (this.#waiting.size > 0) {
      return Math.max(peace, this.#failures > 1 ? LATER_URGENT_PAUSE_MS : FIRST_URGENT_PAUSE_MS);
    }
    const growing = this.#failures && backoffDelay(this.#failures, FIRST_PAUSE_MS, LONGEST_PAUSE_MS);
    const held = this.backoff.readHeldUntil(this.url) - clock.steadyMs(); // there is nothing to dial for before
    return Math.max(peace, held, growing, Math.floor(random() * reconnectJitterMs));
  }

  #endPause(): void {
    this.#stopPause?.();
    this.#stopPause = null;
  }

  #endLease(): void {
    if (this.#lease) this.backoff.release(this.#lease);
    this.#lease = null;
  }

  /** A relay that asks one to slow down is spared by everybody on this page. */
  #hear(frame: 'NOTICE' | 'CLOSED' | 'OK', text: string): void {
    const limited = isRateLimited(text);
    if (!limited && !(frame === 'NOTICE' && isRateLimitNotice(text))) return;
    // shared sockets answer to too many questions by spreading them
    if (this.shared && !limited && tooManySubscriptions(text)) return;
    if (frame !== 'OK') this.backoff.readRateLimited(this.url);
    this.backoff.throttled(this.url);
    if (frame === 'NOTICE') this.note({ lastError: PAUSED });
  }

  #change(state: RelayState): void {
    this.state = state;
    this.#needs.onChange(this);
  }
}
