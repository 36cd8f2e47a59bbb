import { type Clock, nowSeconds, pause } from '../../../lib/flow/clock.ts';
import { GIFT_WRAP_KIND } from '../../../lib/gift-wrap/layers.ts';
import type { Filter, NostrEvent } from '../../../lib/nostr/event.ts';
import type { InboxPool } from '../people/inbox/read-relay.ts';
import type { RelayAnswer } from './import.ts';

export type BoxRelaysNeeds = {
  readonly account: string;
  readonly relays: readonly string[];
  readonly clock: Clock;
  /** To read there as the account, if the relay wants to know. */
  openPool(url: string): InboxPool;
  /** Told each gift wrap for the account that arrives from now on. */
  hear(copy: NostrEvent): void;
};

/** The relays over which a box answers, and from which history is read. */
export interface BoxRelays {
  /** Resolves when each has given what it held before, or takes too long. */
  readonly ready: Promise<unknown>;
  /** Never fails. A relay that was silent again and again is asked no more. */
  read(url: string, filter: Filter): Promise<RelayAnswer>;
  close(): void;
}

const ANSWER_MS = 15_000;
const PAUSES_MS = [0, 2000, 10_000];
/** Gift wraps are dated up to two days back, by clocks that differ. */
const REACH_SECONDS = 2 * 86_400 + 3600;

/** One connection to each for a whole run: what they held before it began is opened by nobody here. */
export function openBoxRelays({ account, relays, clock, openPool, hear }: BoxRelaysNeeds): BoxRelays {
  const before = new Set<string>();
  const givenUp = new Set<string>();
  const since = nowSeconds(clock) - REACH_SECONDS;
  const pools = new Map(relays.map((url) => [url, openPool(url)]));

  const wantsToKnow = (pool: InboxPool) =>
    pool.health().some(({ readEvidence }) => readEvidence === 'authentication-required');

  function listen(pool: InboxPool): Promise<void> {
    return new Promise((resolve) => {
      let isStored = true;
      const begin = () => {
        isStored = false;
        resolve();
      };
      clock.later(begin, ANSWER_MS);
      pool.subscribe(
        [{ kinds: [GIFT_WRAP_KIND], '#p': [account], since }],
        (copy) => {
          // another relay, or this one after a break, may bring it once more
          if (before.has(copy.id)) return;
          before.add(copy.id);
          if (!isStored) hear(copy);
        },
        // later: it may be told during the call that subscribes
        () => queueMicrotask(() => (wantsToKnow(pool) ? pool.identify() : begin())),
      );
    });
  }

  return {
    ready: Promise.all(Array.from(pools.values(), listen)),
    async read(url, filter) {
      const pool = pools.get(url);
      for (const wait of PAUSES_MS) {
        if (wait > 0) await pause(clock, wait);
        if (!pool || givenUp.has(url)) break;
        const answer = await pool.query(url, [filter], ANSWER_MS).catch(() => null);
        if (answer?.complete) return { ...answer, terminal: 'complete' };
      }
      givenUp.add(url);
      const terminal = !pool?.connected ? 'unavailable' : wantsToKnow(pool) ? 'closed' : 'timeout';
      return { events: [], terminal };
    },
    close() {
      for (const pool of pools.values()) pool.close();
    },
  };
}
