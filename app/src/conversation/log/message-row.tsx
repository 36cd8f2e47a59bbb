import { Component } from 'preact';
import { CORRECTED_LATER } from '../../../../lib/chat/message.ts';
import { LANES } from '../../../../lib/room/links/relay-lanes.ts';
import type { StillImage } from '../../../../lib/room/wire/roster-profile.ts';
import { formatFullTime } from '../../../../lib/ui/dates.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { avatarColourIndex } from '../../../../lib/ui/room-avatar.tsx';
import { PersonAvatar } from '../../account/profile/person-avatar.tsx';
import { AttachmentBlock } from '../../files/received/attachment-block.tsx';
import type { ReceiveFile } from '../../files/received/received-files.ts';
import type { MessageActions } from '../send/message-actions.ts';
import { messagePlainText, replySnippet } from '../text/message-words.ts';
import { type DeliveryMark, messageIdOf } from './delivery-marks.ts';
import { type DeliveryActions, DeliveryTick } from './delivery-marks-view.tsx';
import type { GroupPlace } from './log-lines.ts';
import type { MessageRow } from './log-model.ts';
import { MessageArtwork } from './message-artwork.tsx';
import { MessageBody } from './message-body.tsx';
import { Controls, MessagePanel, type PanelRequest, type ReactionChoices } from './message-panel.tsx';
import { QuoteBlock } from './quote-block.tsx';
import { Reactions, type WhoIs } from './reactions-view.tsx';

const RETRACTED =
  'Retracted by its author. Every device that already received it still holds it, and the relays hold it encrypted; it is marked, not erased.';

/** A writer as the log names them. */
export type Writer = Pick<MessageRow, 'participant' | 'name'>;

export type RowActions = {
  /** Null where nothing can be written. */
  readonly message: MessageActions | null;
  readonly reactions: ReactionChoices;
  copy(text: string): void;
  readonly receive: ReceiveFile;
  readonly delivery: DeliveryActions;
  /** Shows the whole of a long message, or its beginning alone. */
  toggle(key: string): void;
  jumpTo(key: string): void;
  /** Says more about a writer. */
  showPerson(person: Writer): void;
  readonly whoIs: WhoIs;
};

/** How the log stands at this message. */
export type RowLook = GroupPlace & {
  /** The writer’s photo, where their name stands over the message. */
  readonly photo: StillImage | null;
  readonly isOpen: boolean;
  /** The person was just led to this message. */
  readonly isTarget: boolean;
  /** The keyboard comes to the messages by this one. */
  readonly isEntrance: boolean;
  /** How far it has come; for the writer alone. */
  readonly delivery: DeliveryMark | null;
  /** Whether the agents that it calls got it; for the writer alone. */
  readonly hint: string | null;
};

type MessageProps = { readonly row: MessageRow; readonly look: RowLook; readonly actions: RowActions };
type MessageState = { readonly isHovered: boolean; readonly hasFocus: boolean; readonly panel: PanelRequest | null };

export class Message extends Component<MessageProps, MessageState> {
  override state: MessageState = { isHovered: false, hasFocus: false, panel: null };
  #element: HTMLElement | null = null;

  /** Each message that comes asks for all of them to be drawn again, and a conversation is long. */
  override shouldComponentUpdate({ row, look }: MessageProps, state: MessageState): boolean {
    return state !== this.state || differ(row, this.props.row) || differ(look, this.props.look);
  }

  /** Whatever had the focus in it may have gone with what the message said. */
  override componentDidUpdate({ row }: MessageProps): void {
    const isNewlyRetracted = this.props.row.retracted && !row.retracted;
    if (isNewlyRetracted && this.state.hasFocus) this.#element?.focus({ preventScroll: true });
  }

  override render({ row, look, actions }: MessageProps, { isHovered, hasFocus, panel }: MessageState) {
    const { key, name, retracted, text, artwork, edits, sentAt, reactions } = row;
    const message = retracted ? null : actions.message;
    const copy = () => actions.copy(text || artwork.map(({ label }) => label).join('; '));
    const open = (request: PanelRequest) => this.setState({ panel: request });
    const meta = (
      <>
        <time dateTime={new Date(sentAt * 1000).toISOString()} title={formatFullTime(sentAt)}>
          {row.time}
        </time>
        {look.delivery && (
          <DeliveryTick
            mark={look.delivery}
            isReachable={hasFocus}
            explain={actions.delivery.explain}
            sendAgain={() => actions.delivery.sendAgain(messageIdOf(row))}
          />
        )}
      </>
    );
    return (
      <article
        class={classOf(row, look)}
        data-key={key}
        data-at={sentAt}
        aria-label={inWords(row)}
        tabIndex={look.isEntrance ? 0 : -1}
        ref={(element) => {
          this.#element = element;
        }}
        onKeyDown={(event) => {
          if (message && isOnMessage(event, 'Enter')) {
            event.preventDefault();
            open({ anchor: event.currentTarget.querySelector('.bubble') as HTMLElement, isForReaction: false });
          } else moveFocus(event);
        }}
        onContextMenu={message ? (event) => openAtPointer(event, open) : undefined}
        onPointerEnter={() => this.setState({ isHovered: true })}
        onPointerLeave={() => this.setState({ isHovered: false })}
        onFocusIn={() => this.setState({ hasFocus: true })}
        onFocusOut={({ currentTarget, relatedTarget }) =>
          this.setState({ hasFocus: currentTarget.contains(relatedTarget as Node | null) })
        }
      >
        <Sender
          row={row}
          continues={look.continues}
          photo={look.photo}
          isReachable={hasFocus}
          show={actions.showPerson}
        />
        <div class="bubble" title={retracted ? RETRACTED : undefined}>
          {row.quote && <QuoteBlock quote={row.quote} jumpTo={actions.jumpTo} />}
          {row.attachments.map((attachment) => (
            <AttachmentBlock
              key={attachment.sha256}
              attachment={attachment}
              sender={name}
              participant={row.participant}
              receive={actions.receive}
            />
          ))}
          <div class="said" dir="auto">
            {retracted ? (
              <p class="words">Message retracted</p>
            ) : (
              text && <MessageBody row={row} isOpen={look.isOpen} toggle={() => actions.toggle(key)} copy={copy} />
            )}
            <MessageArtwork artwork={artwork} isReachable={hasFocus} />
            {look.hasMeta && (
              <p class="meta">
                {edits > 0 && !retracted && <span title={editedTitle(edits)}>edited</span>}
                {meta}
              </p>
            )}
          </div>
          {(message || !look.hasMeta) && (isHovered || hasFocus || panel) && (
            <div class="message-controls">
              {row.lane && <LaneChip lane={row.lane} />}
              {!look.hasMeta && meta}
              {message && <Controls name={name} hasFocus={hasFocus} open={open} isOpen={panel !== null} />}
            </div>
          )}
        </div>
        {reactions.length > 0 && (
          <Reactions
            reactions={reactions}
            whoIs={actions.whoIs}
            react={message && ((emoji) => void message.react(key, emoji))}
          />
        )}
        {look.delivery?.line && (
          <p class="delivery-line">
            <bdi>{look.delivery.line}</bdi>
            {look.delivery.time && ` · ${look.delivery.time}`}
          </p>
        )}
        {look.hint && <p class="delivery-line">{look.hint}</p>}
        {message && panel && (
          <MessagePanel
            row={row}
            copy={copy}
            request={panel}
            actions={message}
            reactions={actions.reactions}
            onClose={() => this.setState({ panel: null })}
          />
        )}
      </article>
    );
  }
}

/** What a screen reader says of a message when the person comes to it. */
function inWords({ name, speaker, retracted, text, artwork, attachments, time }: MessageRow): string {
  const said = [
    messagePlainText(text),
    ...artwork.map(({ label }) => label),
    ...attachments.map((file) => replySnippet({ text: '', attachments: [file] })),
  ];
  return `${speaker ?? name}: ${retracted ? 'Message retracted' : said.filter(Boolean).join('; ')}, ${time}`;
}

/** The names of the ways by which a message can come. */
const LANE_NAMES = { public: 'public relay', sheltered: 'circle relay' } as const;

const LaneChip = ({ lane }: { readonly lane: keyof typeof LANE_NAMES }) => (
  <span
    class="lane"
    role="img"
    aria-label={`Encrypted · ${LANE_NAMES[lane]}`}
    title={`Message content is encrypted for this conversation. ${LANES[lane].meaning}`}
  >
    <Icon name="lock" />
  </span>
);

type SenderProps = Pick<GroupPlace, 'continues'> & {
  readonly row: MessageRow;
  readonly photo?: RowLook['photo'];
  /** Absent where nothing more is known of them. */
  readonly show?: RowActions['showPerson'];
  /** Whether the keyboard reaches the row. */
  readonly isReachable?: boolean;
};

/** Who wrote it. Own messages stand on their own side, which says the same to the eyes. */
export function Sender({ row, continues, photo = null, show, isReachable = false }: SenderProps) {
  const { participant, name, mine, speaker } = row;
  if (mine || continues) {
    return (
      <p class="for-ears" dir="auto">
        {name}
      </p>
    );
  }
  const said = (
    <>
      <PersonAvatar pubkey={participant} name={name} picture={photo} />
      <span class="sender" data-colour={avatarColourIndex(participant)} dir="auto">
        {speaker === null ? name : `${speaker} said:`}
        <SenderNote row={row} />
      </span>
    </>
  );
  if (!show) return <p class="writer">{said}</p>;
  return (
    <button
      class="writer"
      type="button"
      tabIndex={isReachable ? 0 : -1}
      aria-label={`View details for ${name}`}
      aria-haspopup="dialog"
      onClick={() => show({ participant, name })}
    >
      {said}
    </button>
  );
}

/** What else there is to know of an agent that writes. */
function SenderNote({ row: { name, isAgent, worksFor, speaker } }: { readonly row: MessageRow }) {
  if (speaker !== null) return <span class="sender-note"> heard by {name}</span>;
  if (!isAgent) return null;
  return (
    <span class="sender-note">
      {' '}
      <span title="An agent, not a person">Agent</span>
      {worksFor && <span title={worksFor.title}> · {worksFor.text}</span>}
    </span>
  );
}

export function classOf(
  { mine, retracted, text, edits, ownNames }: MessageRow,
  { continues, goesOn, isTarget }: Pick<RowLook, 'continues' | 'goesOn' | 'isTarget'>,
): string {
  const names = {
    retracted,
    'corrected-later': edits > 0 && text === CORRECTED_LATER,
    continuation: continues,
    'goes-on': goesOn,
    target: isTarget,
    'mentions-me': ownNames !== null,
  };
  const classes = Object.entries(names).flatMap(([name, holds]) => (holds ? [name] : []));
  return ['msg', mine ? 'mine' : 'theirs', ...classes].join(' ');
}

/** Lists in a row are new each time, and mostly the same. */
function differ<Of extends object>(next: Of, drawn: Of): boolean {
  return (Object.keys(next) as (keyof Of)[]).some(
    (field) => next[field] !== drawn[field] && JSON.stringify(next[field]) !== JSON.stringify(drawn[field]),
  );
}

type RowKeyEvent = KeyboardEvent & { readonly currentTarget: HTMLElement };

/** Not on something in it. */
const isOnMessage = ({ key, target, currentTarget }: RowKeyEvent, ...keys: readonly string[]) =>
  target === currentTarget && keys.includes(key);

function moveFocus(event: RowKeyEvent): void {
  if (!isOnMessage(event, 'ArrowUp', 'ArrowDown')) return;
  const { key, currentTarget } = event;
  const side = key === 'ArrowUp' ? 'previousElementSibling' : 'nextElementSibling';
  let next = currentTarget[side];
  // who came and left stands between the messages
  while (next && !next.matches('.msg')) next = next[side];
  if (!next) return;
  event.preventDefault();
  (next as HTMLElement).focus();
}

/** Where something else can be meant, such as a link or a chosen word, the engine's own menu opens. */
function openAtPointer(
  event: MouseEvent & { readonly currentTarget: HTMLElement },
  open: (request: PanelRequest) => void,
): void {
  const { target, currentTarget, clientX: x, clientY: y } = event;
  const isChosen = !currentTarget.ownerDocument.getSelection()?.isCollapsed;
  if (isChosen || (target as Element).closest('a, button:not(.expand)')) return;
  event.preventDefault();
  open({ anchor: currentTarget, isForReaction: false, pointer: { x, y } });
}

const editedTitle = (edits: number) =>
  `Edited${edits > 1 ? ` ${edits} times` : ''}. Earlier versions are kept on every device that received them.`;
