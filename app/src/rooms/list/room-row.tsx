import { Component, type ComponentChildren, type VNode } from 'preact';
import type { SecondHand } from '../../../../lib/flow/second-hand.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { MenuButton, type MenuSections, openMenuHere } from '../../../../lib/ui/menu.tsx';
import { RoomAvatar } from '../../../../lib/ui/room-avatar.tsx';
import { shortCount } from '../../../../lib/ui/short-count.ts';
import { EmojiText } from '../../emoji/emoji-in-text.tsx';
import { notificationsItem } from '../../notifications/notifications-menu.ts';
import type { RoomNotifications } from '../../notifications/room-notifications.ts';
import { type RoomEnding, roomCountdown } from '../../room/endings/countdown.ts';
import { FusePill } from '../../room/endings/fuse-pill.tsx';
import { useNow } from '../../room/endings/use-now.ts';
import { WAY_BACK } from '../forgetting/forget-flow.ts';
import type { RoomRow } from './room-list-model.ts';

/**
 * What can be done with a room of the list. The functions stay the same: a row is drawn anew only when it tells something else.
 */
export type RowActions = {
  open(row: RoomRow): void;
  pin(row: RoomRow): void;
  /** Leaves the room, and deletes what the person has left there. */
  tidyUp(row: RoomRow): void;
  forget(row: RoomRow): void;
  /** For a room at whose door the person waits: they no longer want to come in. */
  forgetRequest(row: RoomRow): void;
  /** What the person wants to hear of the room. */
  notifications(row: RoomRow): RoomNotifications;
};

type RowProps = {
  readonly row: RoomRow;
  readonly seconds: SecondHand;
  /** Whether Tab leads to this row. */
  readonly isTabStop: boolean;
  readonly actions: RowActions;
};

export class Row extends Component<RowProps> {
  override shouldComponentUpdate({ row, isTabStop }: RowProps): boolean {
    const before = this.props.row;
    const isSame = (field: string) => row[field as keyof RoomRow] === before[field as keyof RoomRow];
    return isTabStop !== this.props.isTabStop || !Object.keys(row).every(isSame);
  }

  /** The open button is named by its own text, of which some is only read out. */
  override render({ row, seconds, isTabStop, actions }: RowProps) {
    const { roomId, title, logo, unread, here, latest, ended, ending, shown, muted } = row;
    const note = muted ? <MutedNote note={row.note} /> : row.note;
    return (
      <li class={`roomRow${ended ? ' ended' : ''}`} data-room={roomId} onContextMenu={openMenuHere}>
        <button
          class="row open"
          type="button"
          tabIndex={isTabStop ? 0 : -1}
          aria-current={shown || undefined}
          onClick={(event) => {
            // a person who chooses a room with the pointer goes on in the room; the keys go on in the list
            if (event.detail > 0) event.currentTarget.blur();
            actions.open(row);
          }}
        >
          <RoomAvatar roomId={roomId} title={title} logo={logo} />
          <span class="row-title" dir="auto">
            {title}
          </span>
          {here && (
            <span class="room-here" title={here}>
              <span class="for-ears">{here}</span>
            </span>
          )}
          {ending ? (
            <EndingNews note={note} latest={latest} ending={ending} seconds={seconds} />
          ) : (
            <News note={note} line={latest && <Latest {...latest} />} />
          )}
          {unread > 0 && (
            <span class={muted ? 'badge quiet' : 'badge'}>
              {shortCount(unread)}
              <span class="for-ears"> unread</span>
            </span>
          )}
        </button>
        <MenuButton
          id={`menu-${roomId}`}
          class="rowMenu icon-button"
          label={`Menu for ${title}`}
          sections={() => menuOf(row, actions)}
          isBesideRow
        >
          <Icon name="more" />
        </MenuButton>
      </li>
    );
  }
}

const MutedNote = ({ note }: Pick<RoomRow, 'note'>) => (
  <span class="muted-note">
    <Icon name="bellOff" />
    <span class="for-ears">Muted </span>
    {note}
  </span>
);

const WHAT_GOES = 'Also asks relays and the file server to delete what you left.';

const menuOf = (row: RoomRow, actions: RowActions): MenuSections =>
  row.asked
    ? [[{ label: 'Forget this request', danger: true, run: () => actions.forgetRequest(row) }]]
    : menuOfRoom(row, actions);

const menuOfRoom = (row: RoomRow, { pin, tidyUp, forget, notifications }: RowActions): MenuSections => [
  [
    { label: row.pinned ? 'Unpin' : 'Pin', icon: 'pin', run: () => pin(row) },
    notificationsItem(`notifications-${row.roomId}`, notifications(row)),
  ],
  !row.opened
    ? []
    : [
        {
          label: row.left ? 'Tidy up…' : 'Leave and tidy up…',
          detail: WHAT_GOES,
          danger: true,
          run: () => tidyUp(row),
        },
        { label: 'Forget room…', detail: WAY_BACK, danger: true, run: () => forget(row) },
      ],
];

type NewsProps = { readonly note: ComponentChildren; readonly line: VNode | null };

const News = ({ note, line }: NewsProps) => (
  <>
    {note && <span class="row-side">{note}</span>}
    {line && <span class="row-line">{line}</span>}
  </>
);

const Latest = ({ by, text }: NonNullable<RoomRow['latest']>) => (
  <>
    <bdi>{by}</bdi>:{' '}
    <bdi>
      <EmojiText text={text} />
    </bdi>
  </>
);

type EndingNewsProps = Pick<NewsProps, 'note'> &
  Pick<RoomRow, 'latest'> & {
    readonly ending: RoomEnding;
    readonly seconds: SecondHand;
  };

/** The news in a room's last minutes is how long it has left. */
function EndingNews({ note, latest, ending, seconds }: EndingNewsProps) {
  const { stage } = roomCountdown(ending, useNow(seconds));
  const pill = <FusePill ending={ending} seconds={seconds} />;
  if (stage === 'red' || stage === 'final') return <News note={note} line={pill} />;
  const both = (
    <>
      {pill} {note}
    </>
  );
  return <News note={both} line={latest && <Latest {...latest} />} />;
}
