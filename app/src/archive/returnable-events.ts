import type { ArchivePort } from '../../../lib/chat/archive-port.ts';
import { AWAITED, createBoundedReader } from '../../../lib/deletion/bounded-reader.ts';
import { DELETION_KIND } from '../../../lib/deletion/deletion-request.ts';
import { type Clock, nowSeconds } from '../../../lib/flow/clock.ts';
import type { Filter, NostrEvent } from '../../../lib/nostr/event.ts';
import { KINDS } from '../../../lib/room/kinds.ts';
import type { PoolView } from '../relays/pool-view.ts';
import { nameOfStream, type ReseedStream } from './reseed-stream.ts';
import { HEARD_SECONDS, type ReseedTurns } from './reseed-turns.ts';

export type ReturnableNeeds = {
  readonly pool: Pick<PoolView, 'describe' | 'query'>;
  readonly archive: Pick<ArchivePort, 'keep' | 'written'>;
  readonly turns: ReseedTurns;
  readonly clock: Clock;
  /** The key with which this device speaks in the room. */
  readonly own: string;
  readonly signal: AbortSignal;
};

const NAMED_IN_QUESTION = 100;

/**
 * Leaves out what its author has deleted, and sees to it that this device never gives it to a relay again: relays drop the request
 * as they drop all else. Whoever has not asked for a week may have missed one. What nobody has any more then counts as deleted,
 * but for the room's keys and one's own words. Null when a relay does not answer that may know of more.
 */
export async function returnableEvents(
  stream: ReseedStream,
  kept: readonly NostrEvent[],
  needs: ReturnableNeeds,
): Promise<readonly NostrEvent[] | null> {
  const { archive, turns, clock, own } = needs;
  const name = nameOfStream(stream);
  const deleted = await deletedAmong(kept, needs);
  if (!deleted) return null;
  const since = nowSeconds(clock) - HEARD_SECONDS;
  const isInDoubt = ({ id, pubkey, created_at }: NostrEvent) =>
    pubkey !== own && created_at < since && !deleted.has(id);
  const isUpToDate = stream.kind === KINDS.ROOM_REKEY || turns.hasHeard(name);
  const lost = await lostAmong(isUpToDate ? [] : kept.filter(isInDoubt), needs);
  if (!lost) return null;

  const isGone = ({ id }: NostrEvent) => deleted.has(id) || lost.has(id);
  for (const event of kept.filter(isGone)) archive.keep(event, { quiet: true });
  if (await archive.written(stream)) turns.heard(name);
  return kept.filter((event) => !isGone(event));
}

/** What the authors of these events have asked relays to delete. */
async function deletedAmong(
  events: readonly NostrEvent[],
  needs: ReturnableNeeds,
): Promise<ReadonlySet<string> | null> {
  const authorOf = new Map(events.map(({ id, pubkey }) => [id, pubkey]));
  const byAuthors = (authors: readonly string[]) => ({ kinds: [DELETION_KIND], authors });
  const requests = await readAll([...new Set(authorOf.values())], byAuthors, needs);
  if (!requests) return null;
  const named = requests.flatMap(({ pubkey, tags }) =>
    tags.flatMap(([tag, id = '']) => (tag === 'e' && authorOf.get(id) === pubkey ? id : [])),
  );
  return new Set(named);
}

/** Those that no relay has any more. */
async function lostAmong(events: readonly NostrEvent[], needs: ReturnableNeeds): Promise<ReadonlySet<string> | null> {
  const ids = events.map(({ id }) => id);
  const held = await readAll(ids, (some) => ({ ids: some }), needs);
  if (!held) return null;
  const heldIds = new Set(held.map(({ id }) => id));
  return new Set(ids.filter((id) => !heldIds.has(id)));
}

/** From all relays of the room. */
async function readAll(
  names: readonly string[],
  question: (some: readonly string[]) => Filter,
  { pool, turns, clock, signal }: ReturnableNeeds,
): Promise<readonly NostrEvent[] | null> {
  const reader = createBoundedReader({ pool, clock, signal });
  const found: NostrEvent[] = [];
  for (let at = 0; at < names.length; at += NAMED_IN_QUESTION) {
    const filter = question(names.slice(at, at + NAMED_IN_QUESTION));
    for (const { url, read } of pool.describe()) {
      if (!read) continue;
      const { events, isComplete } = await reader.read(url, filter, AWAITED);
      if (signal.aborted || (turns.waitsFor(url, isComplete) && !isComplete)) return null;
      found.push(...events);
    }
  }
  return found;
}
