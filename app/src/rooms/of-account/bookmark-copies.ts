import { fromHex, toHex } from '../../../../lib/crypto/bytes.ts';
import { newSecretKey } from '../../../../lib/crypto/nostr-keys.ts';
import { type Clock, every, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { COPY_AGAIN_SECONDS, type CopyTerms, copyEvents } from '../../../../lib/nostr/event-copies.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import type { BookmarkStore, CopyMark } from './bookmark-store.ts';

/** Keeps bookmarks on relays that refuse or delete them for their age. */
export interface BookmarkCopies {
  /** Copies all bookmarks, at most once a week. */
  renew(): void;
  /** Gives whether relays have a copy of a bookmark that they have refused. Makes one if it may have been for its age. */
  carry(event: NostrEvent): Promise<boolean>;
  close(): void;
}

type BookmarkCopiesNeeds = {
  readonly bookmarks: BookmarkStore;
  readonly transport: Pick<Transport, 'publish'>;
  readonly clock: Clock;
  readonly terms: CopyTerms;
  /** The ids of the bookmarks of which relays have a copy. */
  readonly copied: Set<string>;
};

const DAY_SECONDS: Seconds = 24 * 60 * 60;

export function createBookmarkCopies(needs: BookmarkCopiesNeeds): BookmarkCopies {
  const { bookmarks, transport, clock, terms, copied } = needs;
  let mark: CopyMark | null = null;
  let copying: Promise<void> | null = null;
  let isClosed = false;

  const isOld = ({ created_at }: NostrEvent) => nowSeconds(clock) - created_at >= DAY_SECONDS;

  /** What was signed while the clock was ahead counts for nothing: relays would take no copy by that key before its date has come. */
  function lastMark(): CopyMark | null {
    const last = bookmarks.copyMark ?? mark;
    return last && last.at <= nowSeconds(clock) ? last : null;
  }

  async function copy(): Promise<void> {
    const at = nowSeconds(clock);
    const key = lastMark()?.key ?? toHex(newSecretKey());
    const events = bookmarks
      .all()
      .flatMap(({ known, queued }) => [known?.event, queued?.event])
      .filter((event) => event != null)
      .filter(isOld);
    const copies = copyEvents(events, terms, fromHex(key), at);
    if (copies.length === 0) return;
    await Promise.all(copies.map((each) => transport.publish(each)));
    if (isClosed) return;
    for (const { id } of events) copied.add(id);
    mark = { key, at };
    // on a full disk it is known here alone
    bookmarks.keepCopyMark(mark);
  }

  function copyNow(): Promise<void> {
    copying ??= copy()
      .catch((error) => console.warn('The room bookmarks could not be copied:', error))
      .finally(() => {
        copying = null;
      });
    return copying;
  }

  function renew(): void {
    const at = lastMark()?.at ?? 0;
    // what the person has forgotten is not to lie there for another week
    const isForgotten = bookmarks.all().some(({ known }) => known?.value.room === null && known.event.created_at > at);
    if (!isForgotten && nowSeconds(clock) - at < COPY_AGAIN_SECONDS) return;
    void copyNow();
  }

  const stop = every(clock, DAY_SECONDS * 1000, renew);
  return {
    renew,
    async carry(event) {
      if (isOld(event) && !copied.has(event.id)) await copyNow();
      return copied.has(event.id);
    },
    close() {
      isClosed = true;
      stop();
    },
  };
}
