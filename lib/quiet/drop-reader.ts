import { newestStored } from '../chat/stored-page.ts';
import { wipe } from '../crypto/bytes.ts';
import { type Clock, nowSeconds } from '../flow/clock.ts';
import { type NostrEvent, tagValue } from '../nostr/event.ts';
import type { InSlices } from '../nostr/slices.ts';
import type { Transport } from '../nostr/transport.ts';
import { RecentMap } from '../recent-map.ts';
import type { DropKeyTable, DropPlace } from './drop-key-table.ts';
import { DATED_BACK_SECONDS, GIFT_WRAP, openGiftWrap } from './padded-wrap.ts';

/** Finds the room's wraps among those of everybody. Relays are asked for all: a list of keys would tell which belong together. */
export type DropReader = {
  /** Whether relays have given what they had when the room was opened. */
  readonly isReady: boolean;
  /** Resolves then, or when they are not waited for any longer. */
  readonly firstAnswer: Promise<void>;
  /** Reads everything again: there are other keys now. */
  readAgain(): void;
  close(): void;
};

export type DropReaderNeeds = {
  readonly line: Pick<Transport, 'subscribe' | 'connected' | 'onConnection'>;
  readonly clock: Clock;
  readonly table: DropKeyTable;
  readonly inSlices: InSlices;
  readonly secondsBack: number;
  /** Each event once, unless it was sent in several wraps. */
  take(event: NostrEvent, isStored: boolean, place: DropPlace): void;
};

const PAGE = 500;
const MOST_PAGES = 1000;
const MOST_OPENED = 8192;
/** Clocks of others may be ahead. */
const AHEAD_SECONDS = 15 * 60;

export function createDropReader({ line, clock, table, inSlices, ...needs }: DropReaderNeeds): DropReader {
  const opened = new RecentMap<string, true>(MOST_OPENED);
  let reading = new AbortController();
  let isReady = false;
  let onAnswer = () => {};
  const firstAnswer = new Promise<void>((resolve) => {
    onAnswer = resolve;
  });

  const addressOf = (wrap: NostrEvent) => tagValue(wrap, 'p') ?? '';
  const isOurs = (wrap: NostrEvent) => table.has(addressOf(wrap)) && !opened.has(wrap.id);

  function open(wrap: NostrEvent, isStored: boolean): void {
    const key = isOurs(wrap) ? table.find(addressOf(wrap)) : null;
    if (!key) return;
    opened.set(wrap.id, true);
    const event = eventIn(wrap, key.secretKey);
    wipe(key.secretKey);
    if (event) needs.take(event, isStored, key);
  }

  async function readStored(signal: AbortSignal): Promise<void> {
    await table.whole();
    const since = nowSeconds(clock) - needs.secondsBack - DATED_BACK_SECONDS;
    let until = nowSeconds(clock) + AHEAD_SECONDS;
    for (let page = 0; page < MOST_PAGES && until > since && !signal.aborted; page++) {
      let oldest = until;
      const wants = (wrap: NostrEvent) => {
        oldest = Math.min(oldest, wrap.created_at);
        return isOurs(wrap);
      };
      const filter = { kinds: [GIFT_WRAP], since, until, limit: PAGE };
      const { events, ...given } = await newestStored(line, filter, signal, 'past', wants);
      for (const wrap of events) inSlices(() => signal.aborted || open(wrap, true));
      if (!given.isWhole && oldest === until) break;
      // more wraps of one second than stand on a page would bar the way
      until = Math.min(given.isWhole ? given.since : oldest, until - 1);
    }
    await new Promise<void>((resolve) => inSlices(resolve));
  }

  function readAgain(): void {
    reading.abort();
    reading = new AbortController();
    const { signal } = reading;
    void readStored(signal).then(() => {
      if (signal.aborted) return;
      isReady ||= line.connected !== false;
      onAnswer();
    });
  }

  const news = { kinds: [GIFT_WRAP], since: nowSeconds(clock) - DATED_BACK_SECONDS, limit: 0 };
  const stopHearing = line.subscribe([news], (wrap) => open(wrap, false), undefined, undefined, isOurs);
  // what was sent during a break has a date that tells nothing
  const stopWatching = line.onConnection?.(() => line.connected && readAgain());

  return {
    get isReady() {
      return isReady;
    },
    firstAnswer,
    readAgain,
    close() {
      reading.abort();
      stopHearing();
      stopWatching?.();
    },
  };
}

/** Null when somebody in the room has sent rubbish. */
function eventIn(wrap: NostrEvent, secretKey: Uint8Array): NostrEvent | null {
  try {
    return openGiftWrap(wrap, secretKey);
  } catch {
    return null;
  }
}
