import type { Filter, NostrEvent } from '../nostr/event.ts';
import type { Urgency } from '../nostr/relay-turns.ts';
import type { Transport } from '../nostr/transport.ts';
import { compareNewestFirst } from './archive-port.ts';

/**
 * The newest events that match, as many as the filter's limit. Each relay gives as many of its own, and one that keeps few
 * reaches further back than the others: what lies beyond the limit has gaps, and is left for the next page.
 */
export async function newestStored(
  transport: Pick<Transport, 'subscribe'>,
  filter: Filter & { readonly limit: number },
  signal: AbortSignal,
  urgency?: Urgency,
): Promise<readonly NostrEvent[]> {
  // an abort is told once, and the relays may be closed by now
  if (signal.aborted) return [];
  const events: NostrEvent[] = [];
  let stop = () => {};
  await new Promise<void>((resolve) => {
    signal.addEventListener('abort', () => resolve(), { once: true });
    stop = transport.subscribe([filter], (event) => events.push(event), resolve, urgency);
  });
  stop();
  return events.sort(compareNewestFirst).slice(0, filter.limit);
}
