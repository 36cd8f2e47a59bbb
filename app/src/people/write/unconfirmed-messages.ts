import { isRecord } from '../../../../lib/check.ts';
import type { Seconds } from '../../../../lib/flow/clock.ts';
import { type Rumor, readRumor } from '../../../../lib/gift-wrap/layers.ts';
import { readEvent } from '../../../../lib/nostr/event.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import type { LargeRecords } from '../../../../lib/storage/large-records.ts';
import { OLDEST_LATE_SECONDS } from '../inbox/read-relay.ts';
import type { SealedMessage } from './seal-message.ts';

/** A sealed message of which a copy has not arrived. Sending it again must send the same events: others know them by their ids. */
export type UnconfirmedMessage = SealedMessage & {
  /** A relay of the other one has theirs. */
  readonly isDelivered: boolean;
};

export interface UnconfirmedMessages {
  /** The oldest first, without those that nobody would get any more. */
  read(now: Seconds): Promise<readonly UnconfirmedMessage[]>;
  /** Rejects when this device cannot keep it. */
  keep(message: UnconfirmedMessage): Promise<void>;
  remove(rumor: Rumor): Promise<void>;
}

const MOST_KEPT = 128;

/** Whether its readers would still find both copies, which are dated back by up to two days. */
export const wouldBeFound = ({ theirs, mine }: SealedMessage, now: Seconds): boolean =>
  Math.min(theirs.created_at, mine.created_at) > now - OLDEST_LATE_SECONDS;

export const createUnconfirmedMessages = (records: LargeRecords, account: string): UnconfirmedMessages => ({
  async read(now) {
    const kept = await records.all();
    const messages = [...kept.values()]
      .flatMap((text) => readMessage(text, account, now) ?? [])
      .filter((message) => wouldBeFound(message, now))
      .sort((a, b) => a.rumor.created_at - b.rumor.created_at)
      .slice(-MOST_KEPT);
    const ids = new Set(messages.map(({ rumor }) => rumor.id));
    // some stay all the same: the clock may be wrong
    const others = [...kept.keys()].filter((id) => !ids.has(id)).slice(MOST_KEPT);
    if (others.length > 0) await records.write(new Map(others.map((id) => [id, null])));
    return messages;
  },
  keep: (message) => records.write(new Map([[message.rumor.id, JSON.stringify(message)]])),
  remove: ({ id }) => records.write(new Map([[id, null]])),
});

function readMessage(text: string, account: string, now: Seconds): UnconfirmedMessage | null {
  const kept = parseJson(text);
  if (!isRecord(kept)) return null;
  const rumor = readRumor(kept.rumor, account, account, now);
  const [theirs, mine] = [kept.theirs, kept.mine].map(readEvent);
  return rumor && theirs && mine ? { rumor, theirs, mine, isDelivered: kept.isDelivered === true } : null;
}
