import type { NostrEvent } from '../../nostr/event.ts';
import { isAhead } from '../encoding/clock-skew.ts';
import type { CursorRow } from '../store/received-rows.ts';
import type { BoardRows } from '../store/rows.ts';

/** A relay's events of one epoch. */
type CursorPlace = Pick<CursorRow, 'boardId' | 'epoch' | 'stream' | 'relay'>;

type Dated = Pick<NostrEvent, 'id' | 'created_at'>;

const MOST_SETTLED = 512;

/** An event may come to a relay an hour after its date, and the clocks of some people are hours behind. */
const MARGIN_SECONDS = 25 * 60 * 60;

/** From which date on to ask the relay. Without one, for all that it holds. `now` is whole seconds. */
export function querySince(cursor: CursorRow | undefined, now: number): number | undefined {
  const highWater = soundHighWater(cursor, now);
  return highWater > 0 ? Math.max(0, highWater - MARGIN_SECONDS) : undefined;
}

/** The cursor's date, or 0 for one that lies ahead: it is from a clock that was wrong, and does not tell how far the relay was read. */
const soundHighWater = (cursor: CursorRow | undefined, now: number): number =>
  cursor && !isAhead(cursor.highWater, now) ? cursor.highWater : 0;

/**
 * The relay has given everything up to these events. `now`, in seconds, is as far as this can be known: an event that is dated ahead says
 * nothing about those before it.
 */
export async function advanceReceiverCursor(
  rows: BoardRows,
  place: CursorPlace,
  events: readonly Dated[],
  now: number,
): Promise<void> {
  const known = await readCursor(rows, place);
  const latest = events.reduce((newest, event) => Math.max(newest, event.created_at), 0);
  const added = new Set(events.map(({ id }) => id));
  await rows.put('cursors', {
    ...place,
    ...known,
    highWater: Math.max(soundHighWater(known, now), Math.min(latest, now)),
    settledIds: [...(known?.settledIds ?? []).filter((id) => !added.has(id)), ...added].slice(-MOST_SETTLED),
  });
}

/** An event could not be kept. Later questions begin with it, however far others have moved the cursor on. */
export async function noteOwed(rows: BoardRows, place: CursorPlace, { created_at: date }: Dated): Promise<void> {
  const known = await readCursor(rows, place);
  if (known?.owedSince !== undefined && known.owedSince <= date) return;
  await rows.put('cursors', { ...place, highWater: 0, settledIds: [], ...known, owedSince: date });
}

/**
 * Begins a reading: owed events are asked for with it, and those that are still owed afterwards are noted anew. Until the reading has
 * ended, the next one would begin at the same place.
 */
export async function openCursor(rows: BoardRows, place: CursorPlace): Promise<CursorRow | undefined> {
  const known = await readCursor(rows, place);
  if (known?.owedSince === undefined) return known;
  const { owedSince, ...others } = known;
  const opened = { ...others, highWater: Math.min(known.highWater, owedSince) };
  await rows.put('cursors', opened);
  return opened;
}

const readCursor = (rows: BoardRows, { epoch, stream, relay }: CursorPlace): Promise<CursorRow | undefined> =>
  rows.get('cursors', epoch, stream, relay);
