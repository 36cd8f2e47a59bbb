import type { SenderTurn } from '../send/sender-turn.ts';
import type { DocUpdateRow } from '../store/document-rows.ts';
import type { BoardRows } from '../store/rows.ts';

/** How much newcomers have to read beside the newest snapshot. */
export type UpdatesSince = { readonly events: number; readonly bytes: number };

/** When this device last looked for the newest snapshot, and what it found. Dates are whole seconds. */
export type SnapshotCheck = {
  readonly epoch: number;
  readonly lastCheckAt: number;
  readonly newestAt: number;
  /** What came after that, up to this edit. */
  readonly since: CountedUpdates;
};

/** `throughSeq` is the last edit that was counted, as numbered in `docUpdates`. */
export type CountedUpdates = UpdatesSince & { readonly throughSeq: number };

const STALE_SECONDS = 7 * 24 * 60 * 60;
const STALE_EVENTS = 200;
const STALE_BYTES = 2 ** 19;

/** Twice as many as make a snapshot stale: no more are looked at at once. */
const MOST_COUNTED = 2 * STALE_EVENTS;

export const snapshotIsStale = ({
  now,
  newestAt,
  since: { events, bytes },
}: {
  readonly now: number;
  readonly newestAt: number;
  readonly since: UpdatesSince;
}): boolean => events > 0 && (now - newestAt > STALE_SECONDS || events >= STALE_EVENTS || bytes >= STALE_BYTES);

/** Counts the events that are dated later, or goes on from what is `known`: whatever has come since then is new. */
export async function countUpdatesSince(
  { rows, counters, activity }: SenderTurn,
  date: number,
  known?: CountedUpdates,
): Promise<CountedUpdates> {
  const throughSeq = counters.nextDocSeq - 1;
  const from = Math.max(known?.throughSeq ?? 0, throughSeq - MOST_COUNTED);
  const edits = throughSeq > from ? await rows.after('docUpdates', from) : [];
  // rows of others go when the document is stored as one piece
  let events = (known?.events ?? 0) + (known ? throughSeq - from - edits.length : 0);
  let bytes = known?.bytes ?? 0;
  for (const eventId of new Set(edits.filter(({ epoch }) => epoch === activity.epoch).flatMap(eventsOf))) {
    const row = await rows.get('signed', eventId);
    if (!row || (!known && row.createdAt <= date)) continue;
    events += 1;
    bytes += row.origin === 'local' ? row.bytes.length : row.event.content.length;
  }
  return { events, bytes, throughSeq };
}

const eventsOf = (edit: DocUpdateRow): readonly string[] =>
  edit.origin === 'local' ? (edit.publications?.at(-1)?.eventIds ?? []) : edit.eventIds;

export async function readSnapshotCheck({ device }: BoardRows, boardId: string, epoch: number) {
  const check = (await device.get(checkId(boardId)))?.check as SnapshotCheck | undefined;
  return check?.epoch === epoch ? check : null;
}

export const recordSnapshotCheck = ({ device }: BoardRows, boardId: string, check: SnapshotCheck): Promise<void> =>
  device.put({ id: checkId(boardId), boardId, check });

const checkId = (boardId: string) => `snapshot:${boardId}:check`;
