import type { Seconds } from '../../../../lib/flow/clock.ts';
import type { Filter, NostrEvent } from '../../../../lib/nostr/event.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';

export type FollowEventsNeeds = {
  readonly transport: Pick<Transport, 'subscribe'>;
  readonly filter: Filter;
  /** Followed as well, but only as much of it as relays give at once. */
  readonly beside?: Filter;
  onEvent(event: NostrEvent): void;
  /**
   * Called when relays have answered. `isWhole` says whether they have sent all that they hold, and `hasMore` that they are now asked for
   * the events before these.
   */
  onAnswer(isWhole: boolean, hasMore: boolean): void;
};

/** A relay can make up events without end. */
const MOST_PAGES = 30;

/** Follows all events of a filter, also where relays give only the newest ones at once. Returns a function that ends it. */
export function followEvents({ transport, filter, beside, onEvent, onAnswer }: FollowEventsNeeds): () => void {
  let pages = 0;
  let older = () => {};
  const newest = ask(undefined);

  function ask(until: Seconds | undefined): () => void {
    let earliest = until ?? Number.POSITIVE_INFINITY;
    const filters = until === undefined ? [filter, ...(beside ? [beside] : [])] : [{ ...filter, until }];
    pages += 1;
    return transport.subscribe(filters, onEvent, (wholeSince) => {
      const [since = 0] = wholeSince ?? [];
      const hasMore = since > 0 && since < earliest && pages < MOST_PAGES;
      if (hasMore) {
        earliest = since;
        older();
        older = ask(since);
      }
      // one second may hold more events than a relay gives at once: they stay unknown
      onAnswer(wholeSince !== undefined && (since === 0 || since === until), hasMore);
    });
  }

  return () => {
    newest();
    older();
  };
}
