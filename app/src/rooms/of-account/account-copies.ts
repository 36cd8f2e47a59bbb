import { fromHex, toHex } from '../../../../lib/crypto/bytes.ts';
import { newSecretKey, publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { type Clock, every, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { COPY_AGAIN_SECONDS, copyEvents, readCopy } from '../../../../lib/nostr/event-copies.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import { pairingSyncState } from '../../records/call-relay-pairing.ts';
import type { PersonStore } from '../../records/stores.ts';
import type { BookmarkStore, CopyMark } from './bookmark-store.ts';

/** Keeps an account's bookmarks, and its paired call relay, on relays that refuse or delete them for their age. */
export interface AccountCopies {
  /** Forgets which copies relays hold, because they are asked anew. */
  forget(): void;
  /**
   * Notes that relays hold this copy. Of one that is not from this device, only the news in it count: it may be a stranger's, who can
   * delete it.
   */
  hear(copy: NostrEvent, news: readonly NostrEvent[]): void;
  /** Copies everything, at most once a week. */
  renew(): void;
  /** Gives whether relays have copies of bookmarks that they have refused. Makes them if it may have been for their age. */
  carry(events: readonly NostrEvent[]): Promise<boolean>;
  close(): void;
}

type AccountCopiesNeeds = {
  readonly account: string;
  readonly records: PersonStore;
  readonly bookmarks: BookmarkStore;
  readonly transport: Pick<Transport, 'publish'>;
  readonly clock: Clock;
};

const DAY_SECONDS: Seconds = 24 * 60 * 60;

export function createAccountCopies(needs: AccountCopiesNeeds): AccountCopies {
  const { account, records, bookmarks, transport, clock } = needs;
  const rooms = { account, subject: 'rooms' } as const;
  /** The ids of the bookmarks of which relays hold a copy from here. */
  const copied = new Set<string>();
  /** Whose copies are from here. */
  let author: string | null = null;
  let copying: Promise<void> | null = null;
  let isClosed = false;

  const isOld = ({ created_at }: NostrEvent) => nowSeconds(clock) - created_at >= DAY_SECONDS;
  const oldOnes = (events: readonly (NostrEvent | null | undefined)[]) =>
    events.filter((event) => event != null).filter(isOld);

  /**
   * The key of this device, and when it signed last. Null on a full disk: if the key is not kept, each start leaves other copies on the
   * relays. What was signed while the clock was ahead counts for nothing: relays would take no copy by that key before its date has come.
   */
  function ownMark(): CopyMark | null {
    const now = nowSeconds(clock);
    const last = bookmarks.copyMark;
    if (last && last.at <= now) return last;
    // a new computer has heard everything from relays, and may be a guest's: it copies nothing in its first week
    const first = { key: toHex(newSecretKey()), at: bookmarks.all().length === 0 ? now : 0 };
    try {
      bookmarks.keepCopyMark(first);
      return first;
    } catch (error) {
      console.warn('What the account has on relays cannot be copied yet:', error);
      return null;
    }
  }

  const note = (events: readonly NostrEvent[]) => {
    for (const { id } of events) copied.add(id);
  };

  async function copy(): Promise<void> {
    const at = nowSeconds(clock);
    const ofRooms = oldOnes(bookmarks.all().flatMap(({ known, queued }) => [known?.event, queued?.event]));
    const { latest, pending } = pairingSyncState(records, account);
    const ofCalls = oldOnes([latest, pending]);
    if (ofRooms.length + ofCalls.length === 0) return;
    const mark = ownMark();
    if (!mark) return;
    const { key } = mark;
    author = publicKeyOf(fromHex(key));
    const copies = [
      ...copyEvents(ofRooms, rooms, fromHex(key), at),
      ...copyEvents(ofCalls, { account, subject: 'calls' }, fromHex(key), at),
    ];
    const outcomes = await Promise.allSettled(copies.map((each) => transport.publish(each)));
    const taken = copies.filter((_, index) => outcomes[index]?.status === 'fulfilled');
    if (isClosed) return;
    for (const each of taken) note(readCopy(each, rooms));
    if (taken.length === copies.length) bookmarks.keepCopyMark({ key, at });
  }

  function copyNow(): Promise<void> {
    copying ??= copy()
      .catch((error) => console.warn('What the account has on relays could not be copied:', error))
      .finally(() => {
        copying = null;
      });
    return copying;
  }

  function renew(): void {
    const mark = ownMark();
    if (!mark) return;
    const { at } = mark;
    // what the person has forgotten is not to lie there for another week
    const isForgotten = bookmarks.all().some(({ known }) => known?.value.room === null && known.event.created_at > at);
    if (!isForgotten && nowSeconds(clock) - at < COPY_AGAIN_SECONDS) return;
    void copyNow();
  }

  const stop = every(clock, DAY_SECONDS * 1000, renew);
  return {
    forget() {
      copied.clear();
      const mark = ownMark();
      author = mark && publicKeyOf(fromHex(mark.key));
    },
    hear: (copy, news) => note(copy.pubkey === author ? readCopy(copy, rooms) : news),
    renew,
    async carry(events) {
      if (events.some((event) => isOld(event) && !copied.has(event.id))) await copyNow();
      return events.every(({ id }) => copied.has(id));
    },
    close() {
      isClosed = true;
      stop();
    },
  };
}
