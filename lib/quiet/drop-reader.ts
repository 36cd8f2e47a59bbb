import { newestStored } from '../chat/stored-page.ts';
import { wipe } from '../crypto/bytes.ts';
import { type Clock, nowSeconds } from '../flow/clock.ts';
import { type NostrEvent, tagValue } from '../nostr/event.ts';
import type { InSlices } from '../nostr/slices.ts';
import type { Transport } from '../nostr/transport.ts';
import { RecentMap } from '../recent-map.ts';
import type { DropKeyTable, DropPlace } from './drop-key-table.ts';
import { DATED_BACK_SECONDS, GIFT_WRAP, openGiftWrap } from './padded-wrap.ts';

/**
 * Finds the room's wraps among those of all people. Relays are asked for every wrap, because a list of keys would reveal which
 * belong together.
 */
export type DropReader = {
  /** Whether relays have sent all wraps from the time before the room was opened. */
  readonly isReady: boolean;
  /** Resolves at that moment, or when the relays are no longer waited for. */
  readonly firstAnswer: Promise<void>;
  /** Reads everything again, after the keys have changed. */
  readAgain(): void;
  close(): void;
};

export type DropReaderNeeds = {
  readonly line: Pick<Transport, 'subscribe' | 'connected' | 'onConnection'>;
  readonly clock: Clock;
  readonly table: DropKeyTable;
  readonly inSlices: InSlices;
  readonly secondsBack: number;
  /** Called once with each event, unless it was sent in several wraps. */
  take(event: NostrEvent, isStored: boolean, place: DropPlace): void;
};

const PAGE = 500;
const MOST_PAGES = 1000;
const MOST_OPENED = 8192;
/** Other people's clocks may be ahead. */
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
      const { events, ...given } = await newestStored(line, filter, signal, { urgency: 'past', wants });
      for (const wrap of events) inSlices(() => signal.aborted || open(wrap, true));
      if (!given.isWhole && oldest === until) break;
      // without this, more wraps of one second than fit on a page would end the reading there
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
  const stopHearing = line.subscribe([news], (wrap) => open(wrap, false), undefined, { wants: isOurs });
  // wraps are dated back, so those from a break cannot be selected by their date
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

/** Null when a member has sent an invalid wrap. */
function eventIn(wrap: NostrEvent, secretKey: Uint8Array): NostrEvent | null {
  try {
    return openGiftWrap(wrap, secretKey);
  } catch {
    return null;
  }
}
