import { type ComponentChildren, render, type VNode } from 'preact';
import type { SecondHand } from '../../../../lib/flow/second-hand.ts';
import { RoomAvatar } from '../../../../lib/ui/room-avatar.tsx';
import { EmojiText } from '../../emoji/emoji-in-text.tsx';
import { type RoomEnding, roomCountdown } from '../../room/endings/countdown.ts';
import { FusePill } from '../../room/endings/fuse-pill.tsx';
import { useNow } from '../../room/endings/use-now.ts';
import type { Status } from '../../shell/status-line.ts';
import type { RoomRow } from './room-list-model.ts';

export type RoomListViewNeeds = {
  readonly seconds: SecondHand;
  open(row: RoomRow): void;
  /** Looks for the account's rooms once more. */
  retry(): void;
};

/** Gives what draws the list. Of all rows, Tab reaches one; the arrow keys lead to the others. */
export function createRoomListView(element: HTMLElement, { seconds, open, retry }: RoomListViewNeeds) {
  let rows: readonly RoomRow[] = [];
  let sync: Status | null = null;
  let lost = 0;
  let focused: string | null = null;

  function redraw(): void {
    const tabStop = rows.find(({ roomId }) => roomId === focused) ?? rows.find(({ shown }) => shown) ?? rows[0];
    const focus = (row: RoomRow) => {
      focused = row.roomId;
      redraw();
    };
    render(
      <>
        {rows.length === 0 ? (
          <NoRooms isLooking={sync?.kind === 'progress'} />
        ) : (
          <ul id="roomList" onKeyDown={moveFocus}>
            {rows.map((row) => (
              <Row
                key={row.roomId}
                row={row}
                seconds={seconds}
                tabStop={row === tabStop}
                open={() => open(row)}
                onFocus={() => focus(row)}
              />
            ))}
          </ul>
        )}
        {lost > 0 && <LostRooms count={lost} />}
        {sync?.kind === 'problem' && <SyncProblem text={sync.text} retry={retry} />}
      </>,
      element,
    );
  }

  return (next: readonly RoomRow[], status: Status | null, lostRooms: number): void => {
    rows = next;
    lost = lostRooms;
    sync = status;
    redraw();
  };
}

const MOST_SHOWN = 99;

type RowProps = {
  readonly row: RoomRow;
  readonly seconds: SecondHand;
  readonly tabStop: boolean;
  readonly open: () => void;
  readonly onFocus: () => void;
};

/** Named by its own text, of which some is only read out. */
const Row = ({ row, seconds, tabStop, open, onFocus }: RowProps) => {
  const { roomId, title, logo, note, unread, here, latest, ended, ending, shown } = row;
  return (
    <li>
      <button
        class={`row open-room${ended ? ' ended' : ''}`}
        type="button"
        tabIndex={tabStop ? 0 : -1}
        aria-current={shown || undefined}
        onClick={open}
        onFocus={onFocus}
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
          <span class="badge">
            {unread > MOST_SHOWN ? `${MOST_SHOWN}+` : unread}
            <span class="for-ears"> unread</span>
          </span>
        )}
      </button>
    </li>
  );
};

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

type EndingNewsProps = Pick<RoomRow, 'note' | 'latest'> & {
  readonly ending: RoomEnding;
  readonly seconds: SecondHand;
};

/** In a room's last minutes, how long it has left is the news. */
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

const LostRooms = ({ count }: { readonly count: number }) => (
  <p class="lost-rooms">
    {count === 1
      ? 'One room is missing here: this device can no longer read what it kept of it. Its link opens it again.'
      : `${count} rooms are missing here: this device can no longer read what it kept of them. Their links open them again.`}
  </p>
);

const SyncProblem = ({ text, retry }: { readonly text: string; readonly retry: () => void }) => (
  <div class="sync-problem">
    <p role="status">{text}</p>
    <button type="button" onClick={retry}>
      Retry room sync
    </button>
  </div>
);

const NoRooms = ({ isLooking }: { readonly isLooking: boolean }) => (
  <p class="empty">{isLooking ? 'Looking for your rooms…' : 'No rooms on this device yet'}</p>
);

function moveFocus(event: KeyboardEvent): void {
  const list = event.currentTarget as HTMLElement;
  const buttons = [...list.querySelectorAll<HTMLElement>('.open-room')];
  const place = nextPlace(event.key, buttons.indexOf(event.target as HTMLElement), buttons.length - 1);
  if (place === null) return;
  event.preventDefault();
  buttons[place]?.focus();
}

function nextPlace(key: string, place: number, last: number): number | null {
  switch (key) {
    case 'ArrowUp':
      return Math.max(place - 1, 0);
    case 'ArrowDown':
      return Math.min(place + 1, last);
    case 'Home':
      return 0;
    case 'End':
      return last;
    default:
      return null;
  }
}
