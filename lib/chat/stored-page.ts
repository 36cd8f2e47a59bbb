import type { Seconds } from '../flow/clock.ts';
import { untilAborted } from '../flow/until-aborted.ts';
import type { Filter, NostrEvent } from '../nostr/event.ts';
import type { OnStoredEnd, SubscriptionTerms, Transport } from '../nostr/transport.ts';
import { compareNewestFirst } from './archive-port.ts';

export type StoredPage = {
  /** Newest first. */
  readonly events: readonly NostrEvent[];
  /** Whether every relay that was reached has answered. */
  readonly isWhole: boolean;
  /** Whether no relay is away that may hold more. */
  readonly isFromAll: boolean;
  /** No event is missing since this second. Earlier ones are left for the next page. */
  readonly since: Seconds;
};

export type PageTerms = Omit<SubscriptionTerms, 'onMostAnswered'> & {
  /** For a person who waits. The page is then not whole while a relay is away. */
  readonly mostAreEnough?: boolean;
};

/**
 * The newest matching events, up to the filter's limit. Each relay returns its own newest ones, and a relay that holds few, or
 * returns fewer at once, does not reach as far back as the others.
 */
export async function newestStored(
  transport: Pick<Transport, 'subscribe'>,
  filter: Filter & { readonly limit: number },
  signal: AbortSignal,
  { mostAreEnough = false, ...terms }: PageTerms = {},
): Promise<StoredPage> {
  // an aborted request ends only once, and the relays may be closed by now
  if (signal.aborted) return { events: [], isWhole: false, isFromAll: false, since: Number.POSITIVE_INFINITY };
  const given: NostrEvent[] = [];
  let stop = () => {};
  const answer = new Promise<Parameters<OnStoredEnd>>((resolve) => {
    const onMostAnswered = mostAreEnough ? () => resolve([undefined, false]) : undefined;
    const onEnd: OnStoredEnd = (...end) => resolve(end);
    stop = transport.subscribe([filter], (event) => given.push(event), onEnd, { ...terms, onMostAnswered });
  });
  // most transports that cannot tell have one relay, and without that there is no answer
  const [wholeSince, isFromAll = true] = await untilAborted(answer, signal).catch(() => [undefined, false] as const);
  stop();
  const events = given.sort(compareNewestFirst).slice(0, filter.limit);
  // a transport that cannot tell this is asked until no more events come
  const [givenSince = events.at(-1)?.created_at ?? filter.since ?? 0] = wholeSince ?? [];
  const since = Math.max(givenSince, events[filter.limit - 1]?.created_at ?? 0);
  return { events, isWhole: wholeSince !== undefined, isFromAll, since };
}
