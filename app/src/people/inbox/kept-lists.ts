import { isHexKey, isRecord, isWholeNumber } from '../../../../lib/check.ts';
import { fromHex, toHex } from '../../../../lib/crypto/bytes.ts';
import { newSecretKey } from '../../../../lib/crypto/nostr-keys.ts';
import { type Clock, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import { type NostrEvent, readEvent } from '../../../../lib/nostr/event.ts';
import { COPY_AGAIN_SECONDS, copyEvents } from '../../../../lib/nostr/event-copies.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import type { LargeRecords } from '../../../../lib/storage/large-records.ts';
import type { PoolView } from '../../relays/pool-view.ts';

/** The lists of inbox relays that an account has learnt on this device. Relays lose them, or delete them for their age. */
export interface KeptLists {
  /** Null for a person of whom no list is kept. */
  read(pubkey: string): Promise<NostrEvent | null>;
  keep(list: NostrEvent): void;
  /** Gives relays the account's own list once more, at most once a day. It stays signed as it is, so no signer is asked. */
  giveBack(list: NostrEvent): void;
}

export type KeptListsNeeds = {
  readonly clock: Clock;
  /** Who acts here, and what is kept for them. Null while nobody does. */
  current(): { readonly account: string; readonly records: LargeRecords } | null;
  /** A way to the relays on which others look for the list. */
  openPool(): Pick<PoolView, 'describe' | 'publishQuietly' | 'close'>;
};

/** The key by which this device signs copies of the account's list, and when it did so last. */
type CopyMark = { readonly key: string; readonly at: Seconds };

/** Stands where the lists have a person's key. */
const COPY_MARK = 'copy';
const DAY_MS = 24 * 60 * 60 * 1000;

export function createKeptLists({ clock, current, openPool }: KeptListsNeeds): KeptLists {
  /** The list that was given back last, and until when that is enough. */
  let given = { id: '', until: 0 };

  async function publish(event: NostrEvent): Promise<void> {
    const pool = openPool();
    // some relays refuse it for its age, or take no events of its kind
    await Promise.allSettled(pool.describe().map(({ url }) => pool.publishQuietly(url, event)));
    pool.close();
  }

  /** For relays that refuse the list for its age. */
  async function copy(list: NostrEvent, records: LargeRecords): Promise<void> {
    const now = nowSeconds(clock);
    const mark = readCopyMark(parseJson((await records.get(COPY_MARK)) ?? ''), now);
    if (now - Math.max(list.created_at, mark?.at ?? 0) < COPY_AGAIN_SECONDS) return;
    const key = mark?.key ?? toHex(newSecretKey());
    await records.write(new Map([[COPY_MARK, JSON.stringify({ key, at: now })]]));
    for (const each of copyEvents([list], { account: list.pubkey, subject: 'inbox' }, fromHex(key), now)) {
      await publish(each);
    }
  }

  return {
    async read(pubkey) {
      const text = await current()
        ?.records.get(pubkey)
        .catch((error) => console.warn('Where a person reads private messages could not be read:', error));
      return text ? readEvent(parseJson(text)) : null;
    },
    keep(list) {
      current()
        ?.records.write(new Map([[list.pubkey, JSON.stringify(list)]]))
        .catch((error) => console.warn('Where a person reads private messages could not be kept:', error));
    },
    giveBack(list) {
      const here = current();
      const isGiven = given.id === list.id && clock.steadyMs() < given.until;
      if (here?.account !== list.pubkey || isGiven) return;
      given = { id: list.id, until: clock.steadyMs() + DAY_MS };
      publish(list)
        .then(() => copy(list, here.records))
        .catch((error) => console.warn('The list of inbox relays could not be given back:', error));
    },
  };
}

/** Null for a key that has signed while this clock was ahead: relays would hold its next copy for an older one. */
const readCopyMark = (value: unknown, now: Seconds): CopyMark | null =>
  isRecord(value) && isHexKey(value.key) && isWholeNumber(value.at) && value.at <= now
    ? { key: value.key, at: value.at }
    : null;
