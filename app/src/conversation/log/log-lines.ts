import type { Seconds } from '../../../../lib/flow/clock.ts';
import { formatDay } from '../../../../lib/ui/dates.ts';
import type { RoomNote } from '../notes/room-notes.ts';
import type { DeliveryMark, DeliveryMarks } from './delivery-marks.ts';
import type { MessageRow } from './log-model.ts';

/** What stands in a log, from top to bottom. */
export type LogLine =
  | { readonly is: 'day'; readonly begin: number; readonly text: string }
  /** Below it stands what is new. */
  | { readonly is: 'unread' }
  | { readonly is: 'note'; readonly note: RoomNote }
  | { readonly is: 'message'; readonly row: MessageRow; readonly group: GroupPlace };

/** Messages that one person writes shortly after each other share a name and a time. */
export type GroupPlace = {
  /** It stands under the name of the message above it. */
  readonly continues: boolean;
  /** The message below it continues this one. */
  readonly goesOn: boolean;
  /** It says when it was sent, and how far it has come. The others do so when somebody asks. */
  readonly hasMeta: boolean;
};

export type LogLinesNeeds = {
  readonly rows: readonly MessageRow[];
  /** Those of the same time, oldest first. */
  readonly notes: readonly RoomNote[];
  readonly delivery: DeliveryMarks;
  /** When the message above the first row was sent, which is not drawn. */
  readonly before: number | undefined;
  /** The `key` of the first new message. */
  readonly unread: string | null;
  readonly nowMs: number;
};

export function logLines({ rows, notes, delivery, before, unread, nowMs }: LogLinesNeeds): readonly LogLine[] {
  // where nobody has written, days don't matter
  if (rows.length === 0) return notes.map((note) => ({ is: 'note', note }));
  const lines: LogLine[] = [];
  const waiting = [...notes];
  let day = before === undefined ? null : dayOf(before);

  function beginDay(at: number): void {
    if (day && at >= day.begin && at < day.end) return;
    day = dayOf(at);
    lines.push({ is: 'day', begin: day.begin, text: formatDay(at, nowMs) });
  }
  function addNotes(until: Seconds): void {
    const count = waiting.findIndex(({ at }) => at > until);
    for (const note of waiting.splice(0, count < 0 ? waiting.length : count)) {
      beginDay(note.at);
      lines.push({ is: 'note', note });
    }
  }

  for (const row of rows) {
    addNotes(row.sentAt);
    beginDay(row.sentAt);
    if (row.key === unread) lines.push({ is: 'unread' });
    const continues = row.continuation && lines.at(-1)?.is === 'message';
    lines.push({ is: 'message', row, group: { continues, goesOn: false, hasMeta: true } });
  }
  addNotes(Number.POSITIVE_INFINITY);
  return lines.map((line, index) => {
    const next = lines[index + 1];
    if (line.is !== 'message' || next?.is !== 'message' || !next.group.continues) return line;
    const hasMeta = line.row.edits > 0 || !isSameMark(delivery.get(line.row.key), delivery.get(next.row.key));
    return { ...line, group: { ...line.group, goesOn: true, hasMeta } };
  });
}

/** By the calendar: days in which clocks change are longer or shorter. */
function dayOf(seconds: Seconds) {
  const date = new Date(seconds * 1000);
  const midnight = (days: number) =>
    new Date(date.getFullYear(), date.getMonth(), date.getDate() + days).getTime() / 1000;
  return { begin: midnight(0), end: midnight(1) };
}

/** What a relay has lost is sent again by hand, each message by itself. */
const isSameMark = (one: DeliveryMark | undefined, other: DeliveryMark | undefined) =>
  one?.state !== 'not-kept' && one?.state === other?.state && one?.audience?.label === other?.audience?.label;
