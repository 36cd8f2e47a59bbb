import type { ArchivePort, ArchiveStream } from '../../../lib/chat/archive-port.ts';
import { type Clock, nowSeconds, pause } from '../../../lib/flow/clock.ts';
import { type Filter, type NostrEvent, tagValue } from '../../../lib/nostr/event.ts';
import { verifyEventUncached } from '../../../lib/nostr/event-verifier.ts';
import { DELETION_KIND } from '../relays/deletion-writer.ts';
import type { PoolView } from '../relays/pool-view.ts';
import { pagedRelayIds, selectReseedEvents } from './relay-ids.ts';
import type { ReseedTurns } from './reseed-turns.ts';

/** The newest events of a stream, as far back as `since`. */
export type ReseedStream = ArchiveStream & { readonly limit: number; readonly since?: number };

export type ReseedNeeds = {
  readonly pool: Pick<PoolView, 'describe' | 'query' | 'publishQuietly'>;
  readonly archive: Pick<ArchivePort, 'read'>;
  readonly turns: ReseedTurns;
  readonly clock: Clock;
  /** Nothing more is asked or sent once it says no. */
  isAlive(): boolean;
  /** How many events may be sent. */
  readonly budget?: number;
};

const MOST_SENT = 1000;
const MOST_SENT_AT_ONCE = 500;
const BETWEEN_EVENTS_MS = 100;
/** A question that names more than these finds what anybody has written there. */
const MOST_AUTHORS = 20;
const IDS_IN_QUESTION = 100;

/**
 * Relays keep a room's events for a while, and some lose them. Whoever has them gives each relay back what it lacks. What its
 * author has deleted never comes back that way. Gives how many events each relay took.
 */
export async function reseedArchivedEvents(
  streams: readonly ReseedStream[],
  needs: ReseedNeeds,
): Promise<ReadonlyMap<string, number>> {
  const { pool, archive, turns, clock, isAlive } = needs;
  const returned = new Map<string, number>();
  let budget = needs.budget ?? MOST_SENT;

  async function giveBack(relay: string, events: readonly NostrEvent[]): Promise<void> {
    for (const event of events) {
      if (!isAlive() || budget === 0) return;
      if (!verifyEventUncached(event)) continue;
      budget--;
      const isTaken = await pool.publishQuietly(relay, event).then(
        () => true,
        () => false,
      );
      if (isTaken) returned.set(relay, (returned.get(relay) ?? 0) + 1);
      await pause(clock, BETWEEN_EVENTS_MS);
    }
  }

  for (const stream of streams) {
    if (!isAlive() || budget === 0) break;
    const isLasting = (event: NostrEvent) => Number(tagValue(event, 'expiration') ?? Infinity) > nowSeconds(clock);
    const kept = (await archive.read({ ...stream, reseedable: true })).filter(isLasting);
    if (kept.length === 0) continue;
    const name = `${stream.kind}:${stream.d}`;
    const due = pool.describe().filter(({ url, read, write }) => read && write && turns.take(url, name));
    const lacking = new Map<string, readonly NostrEvent[]>();
    for (const { url } of due) {
      const held = isAlive() ? await pagedRelayIds(pool, url, questionFor(stream, kept)).catch(() => null) : null;
      if (held) lacking.set(url, selectReseedEvents(kept, held, MOST_SENT_AT_ONCE));
    }
    const deleted = await deletedAmong([...new Set([...lacking.values()].flat())], needs);
    if (!deleted) continue;
    for (const [relay, events] of lacking) {
      await giveBack(
        relay,
        events.filter(({ id }) => !deleted.has(id)),
      );
      if (isAlive() && budget > 0) turns.done(relay, name);
    }
  }
  return returned;
}

/** From the oldest event on that could be given back. */
function questionFor({ kind, d, limit }: ReseedStream, kept: readonly NostrEvent[]): Filter {
  const authors = [...new Set(kept.map(({ pubkey }) => pubkey))];
  const since = Math.min(...kept.map(({ created_at }) => created_at));
  return { kinds: [kind], '#d': [d], limit, since, ...(authors.length <= MOST_AUTHORS && { authors }) };
}

/** What the authors of these events have asked relays to delete. Null when a relay does not answer that may know of it. */
async function deletedAmong(
  events: readonly NostrEvent[],
  { pool, turns, isAlive }: ReseedNeeds,
): Promise<ReadonlySet<string> | null> {
  const authors = new Map(events.map(({ id, pubkey }) => [id, pubkey]));
  const deleted = new Set<string>();
  for (let at = 0; at < events.length; at += IDS_IN_QUESTION) {
    const asked = events.slice(at, at + IDS_IN_QUESTION);
    const filter = {
      kinds: [DELETION_KIND],
      '#e': asked.map(({ id }) => id),
      authors: [...new Set(asked.map(({ pubkey }) => pubkey))],
    };
    for (const { url, read } of pool.describe()) {
      if (!read) continue;
      if (!isAlive()) return null;
      const answer = await pool.query(url, [filter]).catch(() => null);
      if (!answer?.complete) {
        if (turns.waitsFor(url, false)) return null;
        continue;
      }
      turns.waitsFor(url, true);
      for (const { pubkey, tags } of answer.events) {
        for (const [tag, id = ''] of tags) if (tag === 'e' && authors.get(id) === pubkey) deleted.add(id);
      }
    }
  }
  return deleted;
}
