import type { ArchivePort } from '../../../lib/chat/archive-port.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { type Filter, type NostrEvent, tagValue } from '../../../lib/nostr/event.ts';
import { verifyEventUncached } from '../../../lib/nostr/event-verifier.ts';
import type { PoolView } from '../relays/pool-view.ts';
import { pagedRelayIds, selectReseedEvents } from './relay-ids.ts';
import type { ReseedPace } from './reseed-pace.ts';
import { nameOfStream, type ReseedStream } from './reseed-stream.ts';
import { type ReturnableNeeds, returnableEvents } from './returnable-events.ts';

export type ReseedNeeds = ReturnableNeeds & {
  readonly pool: Pick<PoolView, 'describe' | 'query' | 'publishQuietly'>;
  readonly archive: Pick<ArchivePort, 'read' | 'keep' | 'written'>;
  readonly pace: ReseedPace;
  /** How many events may be sent. */
  readonly budget?: number;
};

const MOST_SENT = 1000;
const MOST_SENT_AT_ONCE = 500;
/** Between two questions what was deleted: as many as a relay gets in a minute. */
const PORTION = 30;
/** A question that names more than these finds what anybody has written there. */
const MOST_AUTHORS = 20;

/**
 * Relays keep a room's events for a while, and some lose them. Whoever has them gives each relay back what it lacks. What its
 * author has deleted never comes back that way. Gives how many events each relay took.
 */
export async function reseedArchivedEvents(
  streams: readonly ReseedStream[],
  needs: ReseedNeeds,
): Promise<ReadonlyMap<string, number>> {
  const { pool, archive, turns, clock, pace, signal } = needs;
  const returned = new Map<string, number>();
  let budget = needs.budget ?? MOST_SENT;
  const isOver = () => signal.aborted || budget === 0;
  const isLasting = (event: NostrEvent) => Number(tagValue(event, 'expiration') ?? Infinity) > nowSeconds(clock);

  async function give(relay: string, events: readonly NostrEvent[]): Promise<void> {
    for (const event of events) {
      if (!verifyEventUncached(event)) continue;
      await pace(relay);
      if (isOver()) return;
      if (!isLasting(event)) continue;
      budget--;
      const isTaken = await pool.publishQuietly(relay, event).then(
        () => true,
        () => false,
      );
      if (isTaken) returned.set(relay, (returned.get(relay) ?? 0) + 1);
    }
  }

  /** That takes a while, in which people may delete some of it. Gives whether all was tried. */
  async function giveAll(stream: ReseedStream, lacking: ReadonlyMap<string, readonly NostrEvent[]>): Promise<boolean> {
    const most = Math.max(0, ...[...lacking.values()].map((events) => events.length));
    for (let at = 0; at < most; at += PORTION) {
      const portions = [...lacking].map(([relay, events]) => [relay, events.slice(at, at + PORTION)] as const);
      const wanted = [...new Set(portions.flatMap(([, events]) => events))];
      const left = at === 0 ? wanted : await returnableEvents(stream, wanted, needs);
      if (!left) return false;
      await Promise.all(
        portions.map(([relay, events]) =>
          give(
            relay,
            events.filter((event) => left.includes(event)),
          ),
        ),
      );
    }
    return !isOver();
  }

  for (const stream of streams) {
    if (isOver()) break;
    const kept = (await archive.read({ ...stream, reseedable: true })).filter(isLasting);
    if (kept.length === 0) continue;
    const name = nameOfStream(stream);
    const due = pool.describe().filter(({ url, read, write }) => read && write && turns.take(url, name));
    const events = due.length > 0 ? await returnableEvents(stream, kept, needs) : null;
    if (!events) continue;
    const lacking = new Map<string, readonly NostrEvent[]>();
    for (const { url } of events.length > 0 ? due : []) {
      const held = signal.aborted
        ? null
        : await pagedRelayIds(pool, url, questionFor(stream, events)).catch(() => null);
      if (held) lacking.set(url, selectReseedEvents(events, held, MOST_SENT_AT_ONCE));
    }
    if (await giveAll(stream, lacking)) for (const relay of lacking.keys()) turns.done(relay, name);
  }
  return returned;
}

/** From the oldest event on that could be given back. */
function questionFor({ kind, d, limit }: ReseedStream, events: readonly NostrEvent[]): Filter {
  const authors = [...new Set(events.map(({ pubkey }) => pubkey))];
  const since = Math.min(...events.map(({ created_at }) => created_at));
  return { kinds: [kind], '#d': [d], limit, since, ...(authors.length <= MOST_AUTHORS && { authors }) };
}
