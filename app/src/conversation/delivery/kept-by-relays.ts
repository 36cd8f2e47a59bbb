import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import type { PoolView } from '../../relays/pool-view.ts';

/** Asks all relays for the event. Null when none has it, and not all of them answer. */
export async function isKeptByRelays(
  { describe, query }: Pick<PoolView, 'describe' | 'query'>,
  { id }: NostrEvent,
): Promise<boolean | null> {
  const readable = describe().filter(({ read }) => read);
  if (readable.length === 0) return null;
  const answers = await Promise.allSettled(readable.map(({ url }) => query(url, [{ ids: [id] }])));
  const said = answers.flatMap((answer) => (answer.status === 'fulfilled' ? answer.value : []));
  if (said.some(({ events }) => events.length > 0)) return true;
  return said.filter(({ complete }) => complete).length === readable.length ? false : null;
}
