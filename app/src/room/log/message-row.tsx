import { Component } from 'preact';
import type { MessageRow } from './log-model.ts';
import { formatFullTime } from './message-time.ts';
import { splitLinks } from './text-links.ts';

const RETRACTED =
  'Retracted by its author. Every device that already received it still holds it, and the relays hold it encrypted; it is marked, not erased.';

/** Steady for a person, and even over the circle of colours. */
const hueOf = (participant: string) => Number.parseInt(participant.slice(0, 4), 16) % 360;

type MessageProps = { readonly row: MessageRow };

export class Message extends Component<MessageProps> {
  /** Each message that comes asks for all of them to be drawn again, and a conversation is long. */
  override shouldComponentUpdate({ row }: MessageProps): boolean {
    const drawn = this.props.row;
    return Object.entries(row).some(([field, value]) => value !== drawn[field as keyof MessageRow]);
  }

  override render({ row }: MessageProps) {
    const { mine, continuation, name, participant, retracted, text, edits, sentAt, time } = row;
    return (
      <div
        class={`msg ${mine ? 'mine' : 'theirs'}${continuation ? ' continuation' : ''}${retracted ? ' retracted' : ''}`}
      >
        <p class={continuation ? 'for-ears' : 'sender'} style={{ '--hue': hueOf(participant) }} dir="auto">
          {name}
        </p>
        <div class="bubble" title={retracted ? RETRACTED : undefined}>
          <p class="words" dir="auto">
            {retracted ? 'Message retracted' : <Words text={text} />}
          </p>
          <p class="meta">
            {edits > 0 && !retracted && <span title={editedTitle(edits)}>edited</span>}
            <time dateTime={new Date(sentAt * 1000).toISOString()} title={formatFullTime(sentAt)}>
              {time}
            </time>
          </p>
        </div>
      </div>
    );
  }
}

function Words({ text }: { readonly text: string }) {
  return splitLinks(text).map((piece) =>
    piece.isLink ? (
      <a href={piece.text} target="_blank" rel="noopener noreferrer" referrerpolicy="no-referrer">
        {piece.text}
      </a>
    ) : (
      piece.text
    ),
  );
}

const editedTitle = (edits: number) =>
  `Edited${edits > 1 ? ` ${edits} times` : ''}. Earlier versions are kept on every device that received them.`;
