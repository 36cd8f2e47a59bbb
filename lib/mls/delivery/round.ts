import { isHexKey, isWholeNumber } from '../../check.ts';
import { type Clock, every, nowSeconds } from '../../flow/clock.ts';
import type { Lock } from '../../flow/lock.ts';
import type { DeliveryClient, DrivenRooms, RoomCustody } from '../rooms/types.ts';
import { type RoundResult, STALE } from './group-steps.ts';
import { runPass } from './pass.ts';

export type RoundNeeds = {
  readonly rooms: DrivenRooms;
  readonly client: DeliveryClient;
  readonly custody: RoomCustody;
  /** The group's. */
  readonly session: string;
  /** Ends the way to the home server. */
  readonly shutdown: () => Promise<unknown>;
  readonly lock: Lock;
  readonly clock: Clock;
  readonly maxPages?: number;
  readonly maxRecords?: number;
};

/** Carries the records of one group to its home server, and brings those that wait there. It runs only when it is called. */
export interface MlsDriverRound {
  /** Runs a round. A call during a round gets the result of that one. */
  round(): Promise<RoundResult>;
  /** Ends every round as "stale", for good. */
  invalidate(): void;
  /** May be called twice. Resolves when nothing is under way any more. */
  close(): Promise<void>;
}

const WATCH_MS = 50;
const MOST_PAGES = 16;
const MOST_RECORDS = 1024;

export function createMlsDriverRound(needs: RoundNeeds): MlsDriverRound {
  const { rooms, client, custody, session, shutdown, lock, clock, maxPages = 8, maxRecords = 64 } = needs;
  if (!isHexKey(session) || !isUpTo(MOST_PAGES, maxPages) || !isUpTo(MOST_RECORDS, maxRecords)) {
    throw new Error('Invalid MLS driver configuration');
  }
  const end = new AbortController();
  let running: Promise<RoundResult> | null = null;
  let closing: Promise<void> | null = null;

  const isLive = () => !end.signal.aborted && custody.current() && client.isCurrent();
  const now = () => nowSeconds(clock);

  function invalidate(): void {
    end.abort();
    client.invalidate();
  }

  async function pass(): Promise<RoundResult> {
    if (!isLive()) return STALE;
    try {
      return await runPass({ rooms, client, custody, session, isLive, now, maxPages, maxRecords });
    } finally {
      await client.settled();
    }
  }

  /** Runs the work when no other window runs a round for the group. The wait ends when the round is void. */
  function inTurn(): Promise<RoundResult> {
    return new Promise((resolve, reject) => {
      let hasBegun = false;
      end.signal.addEventListener('abort', () => !hasBegun && resolve(STALE), { once: true });
      lock(`quendle:mls-driver:${custody.vault.persona}:${session}`, () => {
        hasBegun = true;
        return pass();
      }).then(resolve, reject);
    });
  }

  async function run(): Promise<RoundResult> {
    const stopWatching = every(clock, WATCH_MS, () => {
      if (!isLive()) invalidate();
    });
    try {
      const result = await inTurn();
      return isLive() ? result : STALE;
    } catch (error) {
      if (!isLive()) return STALE;
      throw error;
    } finally {
      stopWatching();
    }
  }

  return {
    round() {
      if (end.signal.aborted) return Promise.resolve(STALE);
      running ??= run().finally(() => {
        running = null;
      });
      return running;
    },

    invalidate,

    close() {
      invalidate();
      closing ??= allEnded([shutdown(), client.settled(), running]);
      return closing;
    },
  };
}

const isUpTo = (most: number, value: number): boolean => isWholeNumber(value) && value >= 1 && value <= most;

/** Waits for all, also when one fails. */
async function allEnded(works: readonly unknown[]): Promise<void> {
  const failed = (await Promise.allSettled(works)).find(({ status }) => status === 'rejected');
  if (failed?.status === 'rejected') throw failed.reason;
}
