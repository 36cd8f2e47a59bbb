import { render } from 'preact';
import { formatClock, formatFullTime } from '../../../../lib/ui/dates.ts';
import type { Conversation } from '../conversation.ts';
import type { ReceiptHints } from '../delivery/receipt-hints.ts';
import type { RoomNote } from '../notes/room-notes.ts';
import { type LogLine, type LogLinesNeeds, logLines } from './log-lines.ts';
import { Message, type RowActions } from './message-row.tsx';

export type LogPicture = LogLinesNeeds & {
  readonly hints: ReceiptHints;
  photoOf: Conversation['photoOf'];
  /** Long messages that are shown whole. */
  readonly open: ReadonlySet<string>;
  /** The message to which the person was just led. */
  readonly target: string | null;
  /** There are new messages below the one that is being read. */
  readonly hasUnseen: boolean;
  /** It is not known yet whether the conversation has messages. */
  readonly isWaiting: boolean;
  /** What the conversation is for. A room's own needs none. */
  readonly intro: string | undefined;
};

export type LogActions = RowActions & {
  invite(): void;
  /** Says who can come into the room. Null where no one else can. */
  joinRule(): string | null;
  /** Who else can read a private chat, as a sentence. */
  readers(): string | null;
  /** Puts the focus into the message field. */
  write(): void;
  toLatest(): void;
};

export function renderLog(log: HTMLElement, picture: LogPicture, actions: LogActions): void {
  const { rows, before, intro, hasUnseen, isWaiting } = picture;
  const focused = log.querySelector('.empty-room :focus');
  render(
    <>
      {intro && before === undefined && (
        <p key="intro" class="log-note">
          {intro}
          {rows.length === 0 && !isWaiting && ' Nothing has been said here yet.'}
        </p>
      )}
      {rows.length === 0 && (isWaiting ? <Waiting /> : !intro && <EmptyRoom {...actions} />)}
      {/* one list, so that a line stays the same element when others come in above it */}
      {logLines(picture).map((line) => lineOf(line, picture, actions))}
      {hasUnseen && (
        <button class="new-messages" type="button" onClick={actions.toLatest}>
          New messages
        </button>
      )}
    </>,
    log,
  );
  // the first message takes the button away on which the person was
  if (focused?.isConnected === false) actions.write();
}

function lineOf(line: LogLine, { rows, delivery, hints, photoOf, open, target }: LogPicture, actions: RowActions) {
  if (line.is === 'day') return <DayLine key={`day ${line.begin}`} text={line.text} />;
  if (line.is === 'unread') {
    return (
      <p key="unread" class="log-line unread">
        New messages
      </p>
    );
  }
  if (line.is === 'note') return <Note key={line.note.id} note={line.note} />;
  const { row, group } = line;
  const look = {
    ...group,
    photo: row.mine || group.continues ? null : photoOf(row.participant),
    isOpen: open.has(row.key),
    isTarget: target === row.key,
    isEntrance: row === rows.at(-1),
    delivery: delivery.get(row.key) ?? null,
    hint: hints.get(row.key) ?? null,
  };
  return <Message key={row.key} row={row} look={look} actions={actions} />;
}

export const DayLine = ({ text }: { readonly text: string }) => <p class="log-line">{text}</p>;

const Note = ({ note: { at, text } }: { readonly note: RoomNote }) => (
  <p class="log-note" data-at={at}>
    {/* the time would stand before a name that ends the text and is written from right to left */}
    <bdi dir="ltr">{text}</bdi>{' '}
    <time dateTime={new Date(at * 1000).toISOString()} title={formatFullTime(at)}>
      {formatClock(at)}
    </time>
  </p>
);

export const clearLog = (log: HTMLElement) => render(null, log);

const Waiting = () => (
  <div class="empty empty-room">
    <p>What has been said here appears as soon as a relay answers. You can write already.</p>
  </div>
);

function EmptyRoom({ invite, joinRule, readers }: Pick<LogActions, 'invite' | 'joinRule' | 'readers'>) {
  const rule = joinRule();
  return (
    <div class="empty empty-room">
      <h2>Nothing has been said here yet</h2>
      {rule === null ? (
        <p>{readers()} Write the first message.</p>
      ) : (
        <>
          <p>Write the first message, or bring somebody in. {rule}</p>
          <button type="button" onClick={invite}>
            Invite people
          </button>
        </>
      )}
    </div>
  );
}
