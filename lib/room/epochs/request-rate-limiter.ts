import { RecentMap } from '../../recent-map.ts';

const MINUTE = 60;

/** Keeps those who ask again and again from making this device speak as often. Times are whole seconds. */
export class RequestRateLimiter {
  readonly #perMinute: number;
  /** When each was last answered. */
  readonly #answered: RecentMap<string, number>;
  #lastMinute: readonly number[] = [];

  constructor({ perMinute = 20, capacity = 256 } = {}) {
    this.#perMinute = perMinute;
    this.#answered = new RecentMap(capacity);
  }

  /** Whether to answer now, when the last answer has to lie `gapSeconds` back. A yes counts as an answer. */
  allow(key: string, gapSeconds: number, now: number): boolean {
    const last = this.#answered.get(key);
    if (last !== undefined && now - last < gapSeconds) return false;
    this.#lastMinute = this.#lastMinute.filter((at) => now - at < MINUTE);
    if (this.#lastMinute.length >= this.#perMinute) return false;
    this.#lastMinute = [...this.#lastMinute, now];
    this.#answered.set(key, now);
    return true;
  }

  forget(key: string): void {
    this.#answered.delete(key);
  }
}
