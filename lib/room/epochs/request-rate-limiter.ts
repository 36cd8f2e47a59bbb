import type { Seconds } from '../../flow/clock.ts';
import { RecentMap } from '../../recent-map.ts';

const MINUTE = 60;

/** Limits how often this device answers people or devices that ask again and again. */
export class RequestRateLimiter {
  readonly #perMinute: number;
  /** When each of them last got an answer. */
  readonly #answered: RecentMap<string, Seconds>;
  #lastMinute: readonly Seconds[] = [];

  constructor({ perMinute = 20, capacity = 256 } = {}) {
    this.#perMinute = perMinute;
    this.#answered = new RecentMap(capacity);
  }

  /** Whether to answer now, if the last answer must be at least `gapSeconds` old. A yes counts as an answer. */
  allow(key: string, gapSeconds: Seconds, now: Seconds): boolean {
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
