import type { Seconds } from '../../../../lib/flow/clock.ts';
import type { Filter, NostrEvent } from '../../../../lib/nostr/event.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';

export type FollowEventsNeeds = {
  readonly transport: Pick<Transport, 'subscribe'>;
  readonly filter: Filter;
  onEvent(event: NostrEvent): void;
  /** Called when relays have answered. `isWhole` says whether they have sent all that they hold. */
  onAnswer(isWhole: boolean): void;
};

/** Follows all events of a filter, also where relays give only the newest ones at once. Returns a function that ends it. */
export function followEvents({ transport, filter, onEvent, onAnswer }: FollowEventsNeeds): () => void {
  const newest = ask(undefined);
  let older = () => {};

  function ask(until: Seconds | undefined): () => void {
    let earliest = until ?? Number.POSITIVE_INFINITY;
    return transport.subscribe([until === undefined ? filter : { ...filter, until }], onEvent, (wholeSince) => {
      const [since = 0] = wholeSince ?? [];
      const hasMore = since > 0 && since < earliest;
      if (hasMore) {
        earliest = since;
        older();
        older = ask(since);
      }
      // one second may hold more events than a relay gives at once: they stay unknown
      onAnswer(wholeSince !== undefined && (since === 0 || since === until));
    });
  }

  return () => {
    newest();
    older();
  };
}
