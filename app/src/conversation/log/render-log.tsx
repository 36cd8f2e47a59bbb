import { render } from 'preact';
import type { ReceiptHints } from '../delivery/receipt-hints.ts';
import type { RoomNote } from '../notes/room-notes.ts';
import type { DeliveryMarks } from './delivery-marks.ts';
import type { DrawnStretch } from './drawn-stretch.ts';
import type { MessageRow } from './log-model.ts';
import { Message, type RowActions } from './message-row.tsx';
import { formatExactTime } from './message-time.ts';

export type LogContent = {
  readonly rows: readonly MessageRow[];
  readonly notes: readonly RoomNote[];
  readonly delivery: DeliveryMarks;
  readonly hints: ReceiptHints;
  readonly nowMs: number;
};

export type LogPicture = LogContent & {
  readonly stretch: DrawnStretch;
  /** Long messages that are shown whole. */
  readonly open: ReadonlySet<string>;
  /** The message to which somebody was just led. */
  readonly target: string | null;
  /** Somebody wrote below what is being read. */
  readonly hasNews: boolean;
  /** Nobody knows yet whether something has been said. */
  readonly isWaiting: boolean;
};

export type LogActions = RowActions & { invite(): void; toLatest(): void };

export function renderLog(log: HTMLElement, picture: LogPicture, actions: LogActions): void {
  const { rows, hasNews, isWaiting } = picture;
  render(
    <>
      {rows.length === 0 && (isWaiting ? <Waiting /> : <EmptyRoom invite={actions.invite} />)}
      {linesOf(picture, actions)}
      {hasNews && (
        <button class="new-messages" type="button" onClick={actions.toLatest}>
          New messages
        </button>
      )}
    </>,
    log,
  );
}

/** One list, so that a line stays the same element when others come in above it. */
function linesOf(picture: LogPicture, actions: RowActions) {
  const { rows, stretch, notes, delivery, hints, open, target, nowMs } = picture;
  const { from, to } = stretch;
  const notesAfter = Map.groupBy(notes, ({ at }) => rows.findLastIndex(({ sentAt }) => sentAt < at));
  const notesAt = (index: number) =>
    (notesAfter.get(index) ?? []).map((note) => <Note key={note.id} note={note} nowMs={nowMs} />);
  const messages = rows.slice(from, to).flatMap((row, index) => [
    <Message
      key={row.key}
      // whoever goes on after a note is named again
      row={notesAfter.has(from + index - 1) ? { ...row, continuation: false } : row}
      look={{
        isOpen: open.has(row.key),
        isTarget: target === row.key,
        isEntrance: from + index === to - 1,
        delivery: delivery.get(row.key) ?? null,
        hint: hints.get(row.key) ?? null,
      }}
      actions={actions}
    />,
    ...notesAt(from + index),
  ]);
  return from === 0 ? [...notesAt(-1), ...messages] : messages;
}

const Note = ({ note: { at, text }, nowMs }: { readonly note: RoomNote; readonly nowMs: number }) => (
  <p class="log-note" data-at={at}>
    {text} <time dateTime={new Date(at * 1000).toISOString()}>{formatExactTime(at, nowMs)}</time>
  </p>
);

export const clearLog = (log: HTMLElement) => render(null, log);

const Waiting = () => (
  <div class="empty-room waiting">
    <p>What has been said here appears as soon as a relay answers. You can write already.</p>
  </div>
);

const EmptyRoom = ({ invite }: Pick<LogActions, 'invite'>) => (
  <div class="empty-room">
    <h2>Nothing has been said here yet</h2>
    <p>Write the first message, or bring somebody in. Anyone with the link can join.</p>
    <button type="button" onClick={invite}>
      Invite people
    </button>
  </div>
);
