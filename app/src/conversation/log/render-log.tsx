import { render, type VNode } from 'preact';
import type { ReceiptHints } from '../delivery/receipt-hints.ts';
import type { RoomNote } from '../notes/room-notes.ts';
import type { DeliveryMarks } from './delivery-marks.ts';
import type { MessageRow } from './log-model.ts';
import { Message, type RowActions } from './message-row.tsx';
import { formatExactTime } from './message-time.ts';

export type LogPicture = {
  /** None when nothing has been said. */
  readonly rows: readonly MessageRow[];
  /** Those of the same time, oldest first. */
  readonly notes: readonly RoomNote[];
  readonly delivery: DeliveryMarks;
  readonly hints: ReceiptHints;
  readonly nowMs: number;
  /** Long messages that are shown whole. */
  readonly open: ReadonlySet<string>;
  /** The message to which somebody was just led. */
  readonly target: string | null;
  /** Somebody wrote below what is being read. */
  readonly hasUnseen: boolean;
  /** Nobody knows yet whether something has been said. */
  readonly isWaiting: boolean;
};

export type LogActions = RowActions & { invite(): void; toLatest(): void };

export function renderLog(log: HTMLElement, picture: LogPicture, actions: LogActions): void {
  const { rows, hasUnseen, isWaiting } = picture;
  render(
    <>
      {rows.length === 0 && (isWaiting ? <Waiting /> : <EmptyRoom invite={actions.invite} />)}
      {linesOf(picture, actions)}
      {hasUnseen && (
        <button class="new-messages" type="button" onClick={actions.toLatest}>
          New messages
        </button>
      )}
    </>,
    log,
  );
}

/** One list, so that a line stays the same element when others come in above it. */
function linesOf(picture: LogPicture, actions: RowActions): readonly VNode[] {
  const { rows, delivery, hints, open, target, nowMs } = picture;
  const notes = [...picture.notes];
  const takeNotes = (until: number) => {
    const count = notes.findIndex(({ at }) => at > until);
    return notes.splice(0, count < 0 ? notes.length : count).map((note) => <Note key={note.id} {...{ note, nowMs }} />);
  };
  const newest = rows.at(-1);
  const lines = rows.flatMap((row) => {
    const notesBefore = takeNotes(row.sentAt);
    const look = {
      isOpen: open.has(row.key),
      isTarget: target === row.key,
      isEntrance: row === newest,
      delivery: delivery.get(row.key) ?? null,
      hint: hints.get(row.key) ?? null,
    };
    // whoever goes on after a note is named again
    const named = notesBefore.length > 0 ? { ...row, continuation: false } : row;
    return [...notesBefore, <Message key={row.key} row={named} look={look} actions={actions} />];
  });
  return [...lines, ...takeNotes(Number.POSITIVE_INFINITY)];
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
