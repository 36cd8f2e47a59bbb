import { render } from 'preact';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import { sanitiseFileName } from '../../../../lib/files/file-names.ts';
import { everybodyIn } from '../../../../lib/session/people-view.ts';
import { type MessageRow, messageRows } from '../../conversation/log/log-model.ts';
import { formatFullTime } from '../../conversation/log/message-time.ts';
import { hueOf, labelPeople } from '../../conversation/log/person-label.ts';

export type SavedReader = { readonly participant: string; readonly nowMs: number };

/** What was said in a room, to read while this device is not in it. It stands as the log of a joined room does. */
export function renderSavedMessages(log: HTMLElement, messages: readonly ChatMessage[], reader: SavedReader): void {
  const people = everybodyIn([], messages);
  const rows = messageRows(messages, { ...reader, people, label: labelPeople(people) });
  render(rows.length === 0 ? <NothingSaved /> : rows.map((row) => <SavedMessage key={row.key} row={row} />), log);
}

const NothingSaved = () => (
  <div class="empty-room">
    <p>No saved messages are available on this device.</p>
  </div>
);

const SavedMessage = ({ row }: { readonly row: MessageRow }) => (
  <article class={`msg ${row.mine ? 'mine' : 'theirs'}${row.retracted ? ' retracted' : ''}`} data-key={row.key}>
    <p class="sender" style={{ '--hue': hueOf(row.participant) }} dir="auto">
      {row.name}
    </p>
    <div class="bubble">
      <p class="words" dir="auto">
        {row.retracted ? 'Message removed' : row.text}
      </p>
      {row.artwork && !row.retracted && <p class="artwork">{row.artwork}</p>}
      {row.attachments.map(({ sha256, name }) => (
        <div key={sha256} class="attachment">
          <p class="attachment-name" dir="auto">
            {name ? sanitiseFileName(name).name : 'Attachment'}
          </p>
        </div>
      ))}
      <p class="meta">
        <time dateTime={new Date(row.sentAt * 1000).toISOString()} title={formatFullTime(row.sentAt)}>
          {row.time}
        </time>
      </p>
    </div>
  </article>
);
