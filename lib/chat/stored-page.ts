import { untilAborted } from '../flow/until-aborted.ts';
import type { Filter, NostrEvent } from '../nostr/event.ts';
import type { Urgency } from '../nostr/relay-turns.ts';
import type { Transport } from '../nostr/transport.ts';
import { compareNewestFirst } from './archive-port.ts';

export type StoredPage = {
  /** Newest first. */
  readonly events: readonly NostrEvent[];
  /** Whether every relay that was reached has answered. */
  readonly isWhole: boolean;
  /** How far back nothing is missing. What lies before it is left for the next page. */
  readonly since: number;
};

/**
 * The newest events that match, as many as the filter's limit. Each relay gives as many of its own, and one that keeps few, or
 * gives less at once, reaches less far than the others.
 */
export async function newestStored(
  transport: Pick<Transport, 'subscribe'>,
  filter: Filter & { readonly limit: number },
  signal: AbortSignal,
  urgency?: Urgency,
  wants?: (event: NostrEvent) => boolean,
): Promise<StoredPage> {
  // an abort is told once, and the relays may be closed by now
  if (signal.aborted) return { events: [], isWhole: false, since: Number.POSITIVE_INFINITY };
  const given: NostrEvent[] = [];
  let stop = () => {};
  const answer = new Promise<readonly number[] | undefined>((resolve) => {
    stop = transport.subscribe([filter], (event) => given.push(event), resolve, urgency, wants);
  });
  const wholeSince = await untilAborted(answer, signal).catch(() => undefined);
  stop();
  const events = given.sort(compareNewestFirst).slice(0, filter.limit);
  // whoever cannot tell is asked until nothing comes any more
  const [givenSince = events.at(-1)?.created_at ?? filter.since ?? 0] = wholeSince ?? [];
  const since = Math.max(givenSince, events[filter.limit - 1]?.created_at ?? 0);
  return { events, isWhole: wholeSince !== undefined, since };
}
