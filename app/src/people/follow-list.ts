import { isHexKeyInAnyCase } from '../../../lib/check.ts';
import { type Clock, nowSeconds } from '../../../lib/flow/clock.ts';
import { isNewer, type NostrEvent, readEvent } from '../../../lib/nostr/event.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import type { LargeRecords } from '../../../lib/storage/large-records.ts';
import { hasAnswered, type PoolView } from '../relays/pool-view.ts';

export type FollowListNeeds = {
  readonly account: string;
  readonly clock: Clock;
  readonly records: LargeRecords;
  /** Whether relays may be asked now. What they have said before counts in any case. */
  mayAsk(): boolean;
  openPool(): Pick<PoolView, 'subscribe' | 'health' | 'close'>;
  onChange(): void;
};

export interface FollowList {
  /** Settles when the last list is read. */
  readonly ready: Promise<void>;
  readonly all: ReadonlySet<string>;
  /** `off`: nobody may be asked. `looking`: not even an older list is known. */
  readonly status: 'off' | 'looking' | 'known';
  follows(pubkey: string): boolean;
  /** Asks for a newer one. The last one counts until then. */
  refresh(): void;
  close(): void;
}

const FOLLOWS_KIND = 3;
const KEPT_NAME = 'list';
/** Clocks differ by as much. */
const AHEAD_SECONDS = 60;

/** Whom the account follows in public. They are no strangers. */
export function createFollowList(needs: FollowListNeeds): FollowList {
  const { account, clock, records, mayAsk, openPool, onChange } = needs;
  let list: NostrEvent | null = null;
  let followed: ReadonlySet<string> = new Set();
  let endQuestion: (() => void) | null = null;

  function take(event: NostrEvent): boolean {
    if (event.created_at > nowSeconds(clock) + AHEAD_SECONDS || (list && !isNewer(event, list))) return false;
    list = event;
    const keys = event.tags.flatMap(([name, key]) => (name === 'p' && isHexKeyInAnyCase(key) ? key.toLowerCase() : []));
    followed = new Set(keys.filter((key) => key !== account));
    onChange();
    return true;
  }

  async function load(): Promise<void> {
    const kept = readEvent(parseJson((await records.get(KEPT_NAME)) ?? ''));
    if (kept) take(kept);
  }

  function keep(event: NostrEvent): void {
    records
      .write(new Map([[KEPT_NAME, JSON.stringify(event)]]))
      .catch((error) => console.warn('The list of followed people could not be kept:', error));
  }

  return {
    ready: load().catch((error) => console.warn('The list of followed people could not be read:', error)),
    get all() {
      return followed;
    },
    get status() {
      if (!mayAsk()) return 'off';
      return list || !endQuestion ? 'known' : 'looking';
    },
    follows: (pubkey) => followed.has(pubkey),
    refresh() {
      endQuestion?.();
      if (!mayAsk()) return;
      const pool = openPool();
      const end = () => {
        if (endQuestion !== end) return;
        endQuestion = null;
        pool.close();
        if (!list) onChange();
      };
      endQuestion = end;
      pool.subscribe(
        [{ kinds: [FOLLOWS_KIND], authors: [account], limit: 1 }],
        (event) => take(event) && keep(event),
        // silence is no answer: the question stays until there is one
        () => queueMicrotask(() => hasAnswered(pool) && end()),
      );
    },
    close: () => endQuestion?.(),
  };
}
