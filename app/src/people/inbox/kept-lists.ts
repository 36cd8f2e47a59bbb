import { isHexKey, isRecord, isWholeNumber } from '../../../../lib/check.ts';
import { fromHex, toHex } from '../../../../lib/crypto/bytes.ts';
import { newSecretKey } from '../../../../lib/crypto/nostr-keys.ts';
import { type Clock, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import { isNewer, type NostrEvent, readEvent } from '../../../../lib/nostr/event.ts';
import { COPY_AGAIN_SECONDS, copyEvents } from '../../../../lib/nostr/event-copies.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import type { LargeRecords } from '../../../../lib/storage/large-records.ts';
import type { PoolView } from '../../relays/pool-view.ts';

/** The lists of inbox relays that an account has learnt on this device. Relays lose them, or delete them for their age. */
export interface KeptLists {
  /** Null for a person of whom no list is kept. */
  read(pubkey: string): Promise<NostrEvent | null>;
  /** A newer one stays: another window may have kept it. */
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
/** Clocks differ by as much. */
const AHEAD_SECONDS = 60;

/** A list from further ahead would win over every later one. */
export const liesAhead = ({ created_at }: NostrEvent, clock: Clock): boolean =>
  created_at > nowSeconds(clock) + AHEAD_SECONDS;

export function createKeptLists({ clock, current, openPool }: KeptListsNeeds): KeptLists {
  /** The list that was given back last, and until when that is enough. */
  let given = { id: '', until: 0 };

  async function readFrom(records: LargeRecords, pubkey: string): Promise<NostrEvent | null> {
    const list = readEvent(parseJson((await records.get(pubkey)) ?? ''));
    return list && !liesAhead(list, clock) ? list : null;
  }

  async function keepIn(records: LargeRecords, list: NostrEvent): Promise<void> {
    const before = await readFrom(records, list.pubkey);
    if (!before || isNewer(list, before)) await records.write(new Map([[list.pubkey, JSON.stringify(list)]]));
  }

  /** Gives whether a relay has taken it. Some refuse it for its age, or take no events of its kind. */
  async function publish(event: NostrEvent): Promise<boolean> {
    const pool = openPool();
    const outcomes = await Promise.allSettled(pool.describe().map(({ url }) => pool.publishQuietly(url, event)));
    pool.close();
    return outcomes.some(({ status }) => status === 'fulfilled');
  }

  /** For relays that refuse the list for its age. */
  async function copy(list: NostrEvent, records: LargeRecords): Promise<void> {
    const now = nowSeconds(clock);
    const mark = readCopyMark(parseJson((await records.get(COPY_MARK)) ?? ''), now);
    if (now - Math.max(list.created_at, mark?.at ?? 0) < COPY_AGAIN_SECONDS) return;
    const key = mark?.key ?? toHex(newSecretKey());
    const note = (at: Seconds) => records.write(new Map([[COPY_MARK, JSON.stringify({ key, at })]]));
    // if the key is not kept, each start leaves another copy on the relays
    if (!mark) await note(0);
    const copies = copyEvents([list], { account: list.pubkey, subject: 'inbox' }, fromHex(key), now);
    const areTaken = await Promise.all(copies.map(publish));
    if (areTaken.every(Boolean)) await note(now);
  }

  return {
    async read(pubkey) {
      const here = current();
      return (
        here &&
        readFrom(here.records, pubkey).catch((error) => {
          console.warn('Where a person reads private messages could not be read:', error);
          return null;
        })
      );
    },
    keep(list) {
      const here = current();
      if (!here) return;
      keepIn(here.records, list).catch((error) =>
        console.warn('Where a person reads private messages could not be kept:', error),
      );
    },
    giveBack(list) {
      const here = current();
      const isGiven = given.id === list.id && clock.steadyMs() < given.until;
      if (here?.account !== list.pubkey || isGiven) return;
      given = { id: list.id, until: clock.steadyMs() + DAY_MS };
      publish(list)
        .then(async () => {
          // the account may have signed out meanwhile
          if (current()?.account === list.pubkey) await copy(list, here.records);
        })
        .catch((error) => console.warn('The list of inbox relays could not be given back:', error));
    },
  };
}

/** Null for a key that has signed while this clock was ahead: relays would hold its next copy for an older one. */
const readCopyMark = (value: unknown, now: Seconds): CopyMark | null =>
  isRecord(value) && isHexKey(value.key) && isWholeNumber(value.at) && value.at <= now
    ? { key: value.key, at: value.at }
    : null;
