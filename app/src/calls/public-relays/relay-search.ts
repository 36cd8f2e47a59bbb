import {
  ADVERT_SECONDS,
  RELAY_ADVERT_KIND,
  RELAY_ADVERT_NAME,
} from '../../../../lib/calls/public-relays/relay-advert.ts';
import type { Seconds } from '../../../../lib/flow/clock.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import type { RelayHealth } from '../../../../lib/nostr/relay-health.ts';
import type { RelayConnections } from '../../relays/relay-connections.ts';

const MOST_ADVERTS = 64;
const ANSWER_MS = 5000;

/** Those of the person's relays that would answer. */
const searchable = (relays: readonly RelayHealth[]) =>
  relays
    .filter(
      ({ read, state, readEvidence }) =>
        read && state !== 'disconnected' && (readEvidence ?? 'confirmed') === 'confirmed',
    )
    .map(({ url }) => ({ url, read: true, write: false }));

/** What operators of relays have announced on the person's own Nostr relays: of each operator, the newest comes last. */
export async function searchRelayAdverts(
  relays: Pick<RelayConnections, 'health' | 'pool'>,
  now: Seconds,
): Promise<readonly NostrEvent[]> {
  const asked = searchable(relays.health('default'));
  if (asked.length === 0) return [];
  const pool = relays.pool('public-call-relays', asked);
  try {
    const filter = {
      kinds: [RELAY_ADVERT_KIND],
      '#d': [RELAY_ADVERT_NAME],
      limit: MOST_ADVERTS,
      since: now - ADVERT_SECONDS,
    };
    const answers = await Promise.allSettled(
      asked.map(({ url }) => pool.query(url, [filter], ANSWER_MS, MOST_ADVERTS)),
    );
    const events = answers.flatMap((answer) => (answer.status === 'fulfilled' ? answer.value.events : []));
    return [...new Map(events.map((event) => [event.id, event])).values()]
      .sort((a, b) => b.created_at - a.created_at)
      .slice(0, MOST_ADVERTS)
      .reverse();
  } finally {
    pool.close();
  }
}
