import type { MessageRow } from './log-model.ts';

/** Which rows of a long conversation are drawn: those around what is being read. */
export type DrawnStretch = {
  readonly from: number;
  readonly to: number;
  /** It was drawn around this second. */
  readonly middle: number;
};

type Row = Pick<MessageRow, 'sentAt'>;

/** Rows to each side: many more than fit on a screen, and few enough to be drawn in a moment. */
const REACH = 300;
/** So far from the middle somebody may read before it moves. What remains to the end must be more than a screen holds. */
const CALM = 200;

/** At the newest messages, whatever their time is. */
export const NEWEST = Number.POSITIVE_INFINITY;

/** `readAt` is the second in which the message was sent that is being read. */
export function moveStretch(rows: readonly Row[], readAt: number, { middle }: DrawnStretch): DrawnStretch {
  const [reading, before] = [placeOf(rows, readAt), placeOf(rows, middle)];
  const isCalm = readAt !== NEWEST && Math.abs(reading - before) <= CALM;
  const place = isCalm ? before : reading;
  return {
    from: Math.max(0, place - REACH),
    to: Math.min(rows.length, place + REACH),
    middle: isCalm ? middle : readAt,
  };
}

function placeOf(rows: readonly Row[], at: number): number {
  const place = rows.findIndex(({ sentAt }) => sentAt >= at);
  return place < 0 ? rows.length : place;
}
