import type { Clock } from '../flow/clock.ts';
import { createListeners } from '../flow/listeners.ts';
import { AT_ONCE, RelayTurns, type Turns } from './relay-turns.ts';

/** The right to dial a relay that has failed. Only one pool at a time has it. */
export type DialLease = { readonly url: string };

type DialRecord = {
  failures: number;
  /** The relay is not dialled before this time. */
  after: number;
  /** Until this time the other pools wait for the dial of the lease's owner. */
  lease: number;
  owner: DialLease | null;
};

/** Consecutive connections that the relay ended soon after they had been dialled. */
type ShortLines = {
  readonly count: number;
  /** When the last of them was lost. */
  readonly endedAt: number;
  /** The relay is not dialled before this time. */
  readonly after: number;
};

const FIRST_DIAL_PAUSE_MS = 1_000;
const LONGEST_DIAL_PAUSE_MS = 8_000;
const LEASE_MS = 30_000;

/** A connection that ends sooner counts as short. */
const LASTING_MS = 15_000;
/** The first pause between two dials after short connections. */
const FIRST_SHORT_LINE_PAUSE_MS = 15_000;
const LONGEST_SHORT_LINE_PAUSE_MS = 60_000;
/** When no connection was cut short for this long after the next dial was due, the series is over. */
const SHORT_LINES_COUNT_MS = 30_000;

/** Short, because a relay that is overloaded with requests holds back publications as well. */
const FIRST_HOLD_MS = 5_000;
const LONGEST_HOLD_MS = 60_000;

/** The pause after this many failures. It doubles with each one, from the first on. */
export const backoffDelay = (strikes: number, base: number, ceiling: number): number =>
  Math.min(ceiling, base * 2 ** Math.min(30, Math.max(0, strikes - 1)));

/**
 * The page's memory of relays that fail or ask for a pause, by their normalised address. All pools share it, so that every pool
 * spares a relay when one of them has noticed.
 */
export class RelayBackoff {
  readonly #clock: Clock;
  readonly #dials = new Map<string, DialRecord>();
  /** The record for which a lease was given. When the relay has answered since, the lease no longer matters. */
  readonly #leases = new WeakMap<DialLease, DialRecord>();
  readonly #shortLines = new Map<string, ShortLines>();
  readonly #writes: Holds;
  readonly #reads: Holds;
  /** The queues of relays that have lately asked for a pause, or hung up again and again. */
  readonly #turns = new Map<string, RelayTurns>();
  readonly #writable = createListeners<[url: string]>('relay backoff');

  constructor(clock: Clock) {
    this.#clock = clock;
    this.#writes = new Holds(clock);
    this.#reads = new Holds(clock);
  }

  /** Null while the relay has a pause or another pool tries it. A relay that never failed may be dialled by all pools at once. */
  reserve(url: string): DialLease | null {
    if (!this.open(url)) return null;
    const lease = { url };
    const record = this.#hangsUp(url) ? this.#recordOf(url) : this.#dials.get(url);
    if (record) {
      record.lease = this.#clock.steadyMs() + LEASE_MS;
      record.owner = lease;
      this.#leases.set(lease, record);
    }
    return lease;
  }

  /** Ends the lease of a dial that showed nothing about the relay. */
  release(lease: DialLease): boolean {
    const record = this.#leases.get(lease);
    this.#leases.delete(lease);
    if (!record || record.owner !== lease || this.#dials.get(lease.url) !== record) return false;
    endLease(record);
    return true;
  }

  open(url: string): boolean {
    const record = this.#dials.get(url);
    return this.#clock.steadyMs() >= Math.max(this.retryAt(url), record?.lease ?? 0);
  }

  retryAt(url: string): number {
    return Math.max(this.#dials.get(url)?.after ?? 0, this.#shortLines.get(url)?.after ?? 0);
  }

  failing(url: string): boolean {
    return this.#dials.has(url);
  }

  /** The relay stays silent on an open connection. */
  failed(url: string): void {
    const record = this.#dials.get(url);
    if (record) endLease(record);
    this.#count(url);
  }

  failedDial(url: string, lease?: DialLease): void {
    if (lease?.url === url) this.release(lease);
    this.#count(url);
  }

  connected(url: string): void {
    const record = this.#dials.get(url);
    if (record) endLease(record);
  }

  answered(url: string): void {
    this.#dials.delete(url);
  }

  /**
   * The relay has ended an open connection. That may happen now and then. When it happens again and again, the relay is dialled
   * less and less often and gets few requests at first, because they may have been too many for it.
   */
  lineLost(url: string, dialledAt: number): void {
    const now = this.#clock.steadyMs();
    const last = this.#shortLinesTo(url);
    if (last && dialledAt <= last.endedAt) return; // this connection was lost together with the last one or is older, so it is no new sign
    if (now - dialledAt >= LASTING_MS) {
      this.#shortLines.delete(url);
      return;
    }
    const count = (last?.count ?? 0) + 1;
    const pause = backoffDelay(count - 1, FIRST_SHORT_LINE_PAUSE_MS, LONGEST_SHORT_LINE_PAUSE_MS);
    const after = count > 1 ? dialledAt + pause : now;
    this.#shortLines.set(url, { count, endedAt: now, after });
    if (count > 1) this.#turnsOf(url).startOver();
  }

  /** Failures on another network say nothing about the relay on this one. Pauses that it asked for remain. */
  forgetFailures(url: string): void {
    this.answered(url);
    this.#shortLines.delete(url);
  }

  throttled(url: string): void {
    if (this.writeHeld(url)) return;
    this.#writes.strike(url);
    this.#clock.later(() => this.#writable.tell(url), this.writeHeldUntil(url) - this.#clock.steadyMs());
  }

  /** The listener gets the address of each relay that accepts events again after a pause. */
  onWritable(listener: (url: string) => void): () => void {
    return this.#writable.add(listener);
  }

  writeHeld(url: string): boolean {
    return this.writeHeldUntil(url) > this.#clock.steadyMs();
  }

  writeHeldUntil(url: string): number {
    return this.#writes.until(url);
  }

  readRateLimited(url: string): void {
    if (this.readHeld(url)) return;
    this.#reads.strike(url);
    this.#turnsOf(url).pauseUntil(this.readHeldUntil(url));
  }

  /** The queue that decides when the relay gets each request. */
  turnsAt(url: string): Turns {
    const turns = this.#turns.get(url);
    if (turns?.isOver && !this.#hangsUp(url)) this.#turns.delete(url);
    return this.#turns.get(url) ?? AT_ONCE;
  }

  /** No relay has the message, and its sender will publish it again. */
  messageWaits(url: string, id: string): void {
    if (this.writeHeld(url)) this.#turns.get(url)?.awaitMessage(id);
  }

  messageAnswered(url: string, id: string): void {
    this.#turns.get(url)?.messageAnswered(id);
  }

  readHeld(url: string): boolean {
    return this.readHeldUntil(url) > this.#clock.steadyMs();
  }

  readHeldUntil(url: string): number {
    return this.#reads.until(url);
  }

  /** The relay refused the connection itself, with HTTP 429 or 503. */
  refusedUpgrade(url: string): void {
    this.throttled(url);
    const record = this.#recordOf(url);
    record.failures = Math.max(1, record.failures);
    record.after = Math.max(record.after, this.writeHeldUntil(url));
  }

  clear(): void {
    this.#dials.clear();
    this.#shortLines.clear();
    this.#writes.clear();
    this.#reads.clear();
    for (const turns of this.#turns.values()) turns.pauseUntil(0);
  }

  /** Failures that are reported during a pause belong to the failure that caused it. */
  #count(url: string): void {
    const record = this.#recordOf(url);
    const now = this.#clock.steadyMs();
    if (now < record.after) return;
    record.failures += 1;
    record.after = now + backoffDelay(record.failures, FIRST_DIAL_PAUSE_MS, LONGEST_DIAL_PAUSE_MS);
  }

  #shortLinesTo(url: string): ShortLines | undefined {
    const lines = this.#shortLines.get(url);
    return lines && this.#clock.steadyMs() < lines.after + SHORT_LINES_COUNT_MS ? lines : undefined;
  }

  #hangsUp(url: string): boolean {
    return (this.#shortLinesTo(url)?.count ?? 0) > 1;
  }

  #turnsOf(url: string): RelayTurns {
    const turns = this.#turns.get(url) ?? new RelayTurns(this.#clock);
    this.#turns.set(url, turns);
    return turns;
  }

  #recordOf(url: string): DialRecord {
    const record = this.#dials.get(url) ?? { failures: 0, after: 0, lease: 0, owner: null };
    this.#dials.set(url, record);
    return record;
  }
}

function endLease(record: DialRecord): void {
  record.lease = 0;
  record.owner = null;
}

/** The pauses that relays asked for. They grow while one soon follows the other. */
class Holds {
  readonly #clock: Pick<Clock, 'steadyMs'>;
  readonly #held = new Map<string, { readonly strikes: number; readonly until: number }>();

  constructor(clock: Pick<Clock, 'steadyMs'>) {
    this.#clock = clock;
  }

  strike(url: string): void {
    const now = this.#clock.steadyMs();
    const { strikes, until } = this.#held.get(url) ?? { strikes: 0, until: 0 };
    const next = now - until < LONGEST_HOLD_MS ? strikes + 1 : 1;
    this.#held.set(url, { strikes: next, until: now + backoffDelay(next, FIRST_HOLD_MS, LONGEST_HOLD_MS) });
  }

  until(url: string): number {
    return this.#held.get(url)?.until ?? 0;
  }

  clear(): void {
    this.#held.clear();
  }
}
