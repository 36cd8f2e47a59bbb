import { render } from 'preact';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import { everybodyIn } from '../../../../lib/session/people-view.ts';
import type { RoomSession } from '../../../../lib/session/room-session.ts';
import { formatFullTime } from '../../../../lib/ui/dates.ts';
import { type GroupPlace, logLines } from '../../conversation/log/log-lines.ts';
import { type LogReader, type MessageRow, messageRows } from '../../conversation/log/log-model.ts';
import { MessageArtwork } from '../../conversation/log/message-artwork.tsx';
import { classOf, Sender } from '../../conversation/log/message-row.tsx';
import { labelPeople } from '../../conversation/log/person-label.ts';
import { DayLine } from '../../conversation/log/render-log.tsx';
import { EmojiText, isLoneEmoji } from '../../emoji/emoji-in-text.tsx';
import { AttachmentBlock } from '../../files/received/attachment-block.tsx';
import type { ReceiveFile } from '../../files/received/received-files.ts';

export type SavedReader = Pick<LogReader, 'participant' | 'guest' | 'nowMs'> & {
  readonly known?: RoomSession['known'] | undefined;
  readonly receive: ReceiveFile;
};

/** What was said in a room, to read while this device is not in it. It stands as the log of a joined room does. */
export function renderSavedMessages(log: HTMLElement, messages: readonly ChatMessage[], reader: SavedReader): void {
  const people = everybodyIn([], messages);
  const rows = messageRows(messages, { ...reader, people, label: labelPeople(people, reader, reader.known) });
  const noted = { notes: [], delivery: new Map(), before: undefined, unread: null, nowMs: reader.nowMs };
  const lines = logLines({ ...noted, rows }).map((line) => {
    if (line.is === 'day') return <DayLine key={`day ${line.begin}`} text={line.text} />;
    return line.is === 'message' && <SavedMessage key={line.row.key} {...line} receive={reader.receive} />;
  });
  render(rows.length === 0 ? <NothingSaved /> : lines, log);
}

const NothingSaved = () => (
  <div class="empty empty-room">
    <p>No saved messages are available on this device.</p>
  </div>
);

type SavedMessageProps = { readonly row: MessageRow; readonly group: GroupPlace; readonly receive: ReceiveFile };

const SavedMessage = ({ row, group, receive }: SavedMessageProps) => (
  <article class={classOf(row, { ...group, isTarget: false })} data-key={row.key}>
    <Sender row={row} continues={group.continues} />
    <div class="bubble">
      {row.attachments.map((attachment) => (
        <AttachmentBlock
          key={attachment.sha256}
          attachment={attachment}
          sender={row.name}
          participant={row.participant}
          receive={receive}
        />
      ))}
      <div class="said" dir="auto">
        {(row.retracted || row.text) && (
          <p class={isLoneEmoji(row.text.trim()) ? 'words lone' : 'words'}>
            {row.retracted ? 'Message removed' : <EmojiText text={row.text} />}
          </p>
        )}
        <MessageArtwork artwork={row.artwork} />
        {group.hasMeta && (
          <p class="meta">
            <time dateTime={new Date(row.sentAt * 1000).toISOString()} title={formatFullTime(row.sentAt)}>
              {row.time}
            </time>
          </p>
        )}
      </div>
    </div>
  </article>
);
