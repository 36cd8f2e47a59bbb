import type { Clock } from '../flow/clock.ts';
import type { ChecksAhead } from './checks-ahead.ts';
import type { Verdict } from './clock-doubt.ts';
import { backoffDelay, type DialLease, RelayBackoff } from './relay-backoff.ts';
import { closedByUs, type OpenSocket, RelayClient, RelayFailure } from './relay-client.ts';
import { isRateLimited, isRateLimitNotice, PAUSED, tooManySubscriptions } from './relay-texts.ts';

export type RelayState = 'idle' | 'connecting' | 'connected' | 'disconnected';

/** Connections that several pools share. */
export type SharedSockets = {
  readonly openSocket: OpenSocket;
  /** When the relay last sent anything on any of these connections. 0 when it never did. */
  lastHeard(url: string): number;
  /** Ends the connections on which the relay has sent nothing since that time. */
  condemnQuiet(url: string, sinceMs: number): void;
};

/** What a connection to a relay needs from its surroundings. */
export type RelayNeeds = {
  readonly openSocket: OpenSocket;
  readonly clock: Clock;
  /** Returns a fraction from 0 up to, but not including, 1. */
  random(): number;
  /** The page's memory of relays that fail. Without it, each pool knows only its own failures. */
  readonly backoff?: RelayBackoff;
  /** Other threads of the page, which check events while these wait for their turn. */
  readonly checksAhead?: ChecksAhead;
  /** Called with each relay's answer to a published event. */
  readonly onVerdict?: Verdict;
  /** Lost connections are dialled again spread over this time, so that not every device returns at once after a relay's restart. */
  readonly reconnectJitterMs?: number;
};

export type RelayLinkNeeds = RelayNeeds & {
  readonly url: string;
  /** Present when `openSocket` belongs to them. */
  readonly sharedSockets?: SharedSockets | undefined;
  /** How long a dial may take at relays where a person has to approve it. */
  readonly approvalMs?: number | undefined;
  /** Whether a lost connection is dialled again. A publication that waits for one is reason enough. */
  wanted(): boolean;
  onChange(link: RelayLink): void;
};

/** The relay's record for the person who looks at the list of relays. Times are milliseconds since 1970. */
export type RelayRecord = {
  readonly lastConnectedAt?: number | undefined;
  readonly lastError?: string | undefined;
  readonly lastPublishedAt?: number | undefined;
  readonly publishLatencyMs?: number | undefined;
  /** Kinds of events that the relay acknowledged and did not return when it was asked. */
  readonly unreturned?: readonly number[] | undefined;
};

type Waiter = { readonly reached: (client: RelayClient) => void; readonly gone: (failure: RelayFailure) => void };

/** A person who waits for most relays waits so long for a connection to the others… */
const AWAY_MS = 2_000;
/** …and so long for any sign of life from a relay that has taken a request. */
const SILENT_MS = 3_000;

const RECONNECT_JITTER_MS = 5_000;

/** The first pause while a person waits for an event to be sent. */
const FIRST_URGENT_PAUSE_MS = 1_000;
const LATER_URGENT_PAUSE_MS = 3_000;

const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 15_000;

/** Keeps one relay connected: it dials again after each connection, with growing pauses while the relay fails. */
export class RelayLink {
  readonly url: string;
  readonly backoff: RelayBackoff;
  state: RelayState = 'idle';
  record: RelayRecord = {};

  readonly #needs: RelayLinkNeeds;
  readonly #waiting = new Set<Waiter>();
  readonly #resting = new Set<() => void>();
  #client: RelayClient | null = null;
  /** Since when the relay has been out of reach, in steady milliseconds. Null while it is connected, or not wanted. */
  #awaySince: number | null = null;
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

  /**
   * When the relay begins to count as away, in steady milliseconds: it is out of reach, or it has sent nothing at all since it was asked.
   * Each frame puts that off, so a relay that is only slow is never away.
   */
  awayFrom(askedAt: number): number {
    if (this.#awaySince !== null) return this.#awaySince + AWAY_MS;
    const { sharedSockets, url } = this.#needs;
    return Math.max(askedAt, this.heardAt, sharedSockets?.lastHeard(url) ?? 0) + SILENT_MS;
  }

  get closed(): boolean {
    return this.#closed;
  }

  /** Whether the relay may not be dialled at all. */
  get barred(): boolean {
    return this.#barred;
  }

  /** Whether other pools use its connections as well. */
  get shared(): boolean {
    return this.#needs.sharedSockets !== undefined;
  }

  /** The time limit of a dial that a person has to approve. 0 when none has to. */
  get approvalMs(): number {
    return this.#needs.approvalMs ?? 0;
  }

  /** When the relay last sent anything, or was dialled. */
  get heardAt(): number {
    return Math.max(this.#client?.heardAt ?? 0, this.#client?.dialledAt ?? 0);
  }

  note(change: RelayRecord): void {
    this.record = { ...this.record, ...change };
  }

  /** For callers that need the relay now: dials it as soon as the page's memory of its failures allows. */
  connect(): void {
    if (this.#client) return;
    this.#endPause();
    this.#dial();
  }

  /**
   * Resolves with the connection as soon as there is one. Pauses start short again, because a caller waits. Rejects with the
   * reason of the last attempt when the time limit has passed.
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

  /** Whether there is an open connection on which nothing has come since that time. */
  silentSince(milliseconds: number): boolean {
    const { sharedSockets, url } = this.#needs;
    const heardAt = Math.max(this.client?.heardAt ?? Number.POSITIVE_INFINITY, sharedSockets?.lastHeard(url) ?? 0);
    return heardAt < milliseconds;
  }

  /**
   * Ends a connection that has been silent since that time. It is dead, whatever its socket says, and the relay can be dialled
   * again.
   */
  endSilent(sinceMs: number, reason = new RelayFailure('closed')): void {
    if (!this.silentSince(sinceMs)) return;
    this.#client?.close(reason);
    this.#needs.sharedSockets?.condemnQuiet(this.url, sinceMs);
  }

  /** Stops dialling the relay on this link, and shows the person the reason. */
  bar(reason: string): void {
    this.#barred = true;
    this.#awaySince ??= this.#needs.clock.steadyMs();
    this.note({ lastError: reason });
    this.#lastFailure = new RelayFailure('refused', reason);
    this.#hangUp(new RelayFailure('closed'));
    this.#change('disconnected');
  }

  /** Ends all work that only waits for the relay. An open connection may still bring answers. */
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
    // another pool of this page may have found that out
    this.#awaySince ??= this.backoff.failing(url) ? Number.NEGATIVE_INFINITY : clock.steadyMs();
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
        this.#awaySince = null;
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
      // a relay that accepts the connection and then says nothing counts as one that does not answer
      this.#failures += 1;
      this.backoff.failedDial(this.url, this.#lease ?? undefined);
      this.#lease = null;
    }
    // shared connections report it themselves, because they are older than the links that use them
    if (failure.kind === 'closed' && !this.shared) this.backoff.lineLost(this.url, client.dialledAt);
    if (failure.kind.startsWith('connect')) this.note({ lastError: 'Connection failed' });
    this.#redialLater();
    this.#change('disconnected');
  }

  #redialLater(): void {
    this.#stopPause = this.#needs.clock.later(() => {
      this.#stopPause = null;
      if (this.#waiting.size > 0 || this.#needs.wanted()) this.#dial();
      else this.#awaySince = null;
    }, this.#pause());
  }

  #pause(): number {
    const { clock, random, reconnectJitterMs = RECONNECT_JITTER_MS } = this.#needs;
    const peace = this.backoff.retryAt(this.url) - clock.steadyMs();
    if (this.#waiting.size > 0) {
      return Math.max(peace, this.#failures > 1 ? LATER_URGENT_PAUSE_MS : FIRST_URGENT_PAUSE_MS);
    }
    const growing = this.#failures && backoffDelay(this.#failures, FIRST_PAUSE_MS, LONGEST_PAUSE_MS);
    const held = this.backoff.readHeldUntil(this.url) - clock.steadyMs(); // until then there is no reason to dial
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

  /** A relay that asks this device to slow down is spared by every pool of the page. */
  #hear(frame: 'NOTICE' | 'CLOSED' | 'OK', text: string): void {
    const limited = isRateLimited(text);
    if (!limited && !(frame === 'NOTICE' && isRateLimitNotice(text))) return;
    // shared sockets deal with too many subscriptions by opening another connection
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
