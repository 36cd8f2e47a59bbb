/*
 * Shows a sheet in which a person picks one of their rooms and invites somebody from the current
 * room to it. openInviteToRoom gathers the rooms, ties the sheet to the connection state and gives
 * the form a callback; the form keeps the choice, the search and the last problem. A submit passes
 * the form's own checks, then the link is sealed, permission is checked again, the invitation is
 * sent and recorded, and the sheet closes. A failure at any of these steps rejects back to the
 * form, which shows the message and can be sent again.
 */
import { useState } from 'preact/hooks';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { RoomAvatar } from '../../../lib/ui/room-avatar.tsx';
import { openSheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import type { Writer } from '../conversation/log/message-row.tsx';
import type { OpenRoom } from '../open/open-room.ts';
import { noteInvited } from '../records/invited-people.ts';
import type { RoomConversations } from '../room/conversations/room-conversations.ts';
import { invitedNotJoinedText, type RoomsToShareNeeds, type RoomToShare, roomsToShare } from './rooms-to-share.ts';
import { sealedLinks } from './sealed-link.ts';

export type InviteToRoomNeeds = Pick<RoomsToShareNeeds, 'list'> & {
  /** Of the room in which the two are. */
  readonly conversations: Pick<RoomConversations, 'invite' | 'note'>;
  /**
   * Asked before and again after sealing, so it must answer for the present moment and not from a
   * value taken when the sheet opened.
   */
  isBlocked(participant: string): boolean;
};

const NOT_ALLOWED = 'This invitation is no longer allowed.';
const CHANGED = 'The room or contact permission changed.';
const OFFLINE = 'You are offline. The invite can be sent when you are back.';
/** Fewer are seen at a glance. */
const WORTH_SEARCHING = 6;

/** Agents come by other ways. */
export const mayInviteToRoom = ({ session }: Pick<OpenRoom, 'session'>, participant: string): boolean =>
  participant !== session.participant &&
  !session.participants().some((each) => each.agent && each.participant === participant);

/** Lets the person choose into which of their rooms somebody is invited whom they see in this one. */
export function openInviteToRoom(room: OpenRoom, needs: InviteToRoomNeeds, { participant, name }: Writer): void {
  const { session, person, page, say } = room;
  const { clock, window } = page;
  const { conversations, isBlocked, list } = needs;
  const { records } = person;

  // Records and notes the invitation only after it was sent. If sealing or sending rejects,
  // nothing is recorded, and the person does not count as invited on account of this attempt.
  async function invite({ room: { roomId, link }, title }: RoomToShare): Promise<void> {
    if (isBlocked(participant)) throw new Error(NOT_ALLOWED);
    const sealed = await sealedLinks(room).seal(participant, link);
    // Sealing takes time, in which the room can be left or the person blocked. Without this second
    // check the link would still go out.
    if (!room.current() || isBlocked(participant)) throw new Error(CHANGED);
    await conversations.invite('Invited you to a room.', { to: participant, room: roomId, link: sealed });
    noteInvited(records, roomId, participant);
    conversations.note(`You invited ${name} to ${title}.`, nowSeconds(clock));
    say({ kind: 'done', text: `${name} is invited to ${title}. They will find it in their rooms.` });
  }

  openSheet(window.document, {
    id: 'inviteToRoom',
    label: 'inviteToRoomTitle',
    life: room,
    focus: 'input:enabled',
    view(sheet) {
      const { participant: own, roomId: place } = session;
      // The rooms are read once, before the render function is returned, so redraws work on the
      // same list. The time and the connection state are read inside that function and are fresh
      // at each redraw.
      const rooms = roomsToShare({ list, records, clock }, { own, other: participant, place });
      for (const event of ['online', 'offline']) {
        // The form learns of the connection only through its props, so a redraw is needed to
        // enable or disable sending. The sheet's signal takes the listeners off the window, which
        // outlives the sheet.
        window.addEventListener(event, sheet.redraw, { signal: sheet.signal });
      }
      return () => (
        <InviteToRoom
          name={name}
          rooms={rooms}
          now={clock.nowMs()}
          isOnline={window.navigator.onLine}
          close={sheet.close}
          invite={async (chosen) => {
            // A rejection skips the close below, so the form remains and can show the problem.
            await sheet.stayOpenFor(invite(chosen));
            sheet.close();
          }}
        />
      );
    },
  });
}

type InviteToRoomProps = {
  readonly name: string;
  readonly rooms: readonly RoomToShare[];
  /** In milliseconds. */
  readonly now: number;
  readonly isOnline: boolean;
  /** Rejects with what to say. */
  invite(room: RoomToShare): Promise<void>;
  close(): void;
};

/**
 * Holds the state of one invitation attempt. Sending needs a chosen room, a connection and no
 * attempt under way.
 */
function InviteToRoom({ name, rooms, now, isOnline, invite, close }: InviteToRoomProps) {
  // Kept apart from the search: a chosen room that the search then hides stays chosen and can
  // still be sent.
  const [chosen, setChosen] = useState<RoomToShare | null>(null);
  const [wanted, setWanted] = useState('');
  const [isBusy, setBusy] = useState(false);
  const [problem, setProblem] = useState('');
  // Spaces around the search text and its case do not count, so " LAKE " finds "Summer at the
  // lake". A blank search matches every room, since each title includes the empty string.
  const found = rooms.filter(({ title }) => title.toLowerCase().includes(wanted.trim().toLowerCase()));
  // Counts the rooms before the search. A search without a match therefore keeps the send button
  // and says that no rooms match, instead of saying that there are none.
  const hasRooms = rooms.length > 0;

  async function submit(event: SubmitEvent): Promise<void> {
    event.preventDefault();
    // Repeats the conditions of the button, because a submit can arrive before the disabled state
    // has been drawn.
    if (!chosen || isBusy || !isOnline) return;
    setBusy(true);
    setProblem('');
    try {
      await invite(chosen);
    } catch (error) {
      setProblem(messageOf(error));
      // Lifted only on failure. After success the sheet closes, and leaving the lock on until then
      // prevents a second sending.
      setBusy(false);
    }
  }

  return (
    <form autocomplete="off" onSubmit={(event) => void submit(event)}>
      <SheetPage
        id="inviteToRoomTitle"
        title={`Invite ${name} to a room`}
        buttons={
          <>
            <button type="button" onClick={close}>
              {hasRooms ? 'Cancel' : 'Close'}
            </button>
            {hasRooms && (
              <button id="inviteToRoomSend" class="primary" type="submit" disabled={!chosen || isBusy || !isOnline}>
                {isBusy ? 'Sending…' : 'Send invite'}
              </button>
            )}
          </>
        }
      >
        <p>
          {hasRooms
            ? `The invite goes to ${name} sealed. Only ${name} can open it.`
            : `You have no rooms to invite ${name} to yet. Start a room from Chats, then invite ${name}.`}
        </p>
        {rooms.length >= WORTH_SEARCHING && (
          <input
            id="inviteToRoomSearch"
            type="search"
            aria-label="Find a room"
            placeholder="Find a room"
            onInput={({ currentTarget }) => setWanted(currentTarget.value)}
          />
        )}
        {hasRooms && (
          <fieldset class="rows">
            <legend class="for-ears">Rooms</legend>
            {found.map((each) => (
              <RoomChoice
                key={each.room.roomId}
                {...each}
                name={name}
                now={now}
                isChosen={each.room.roomId === chosen?.room.roomId}
                choose={() => setChosen(each)}
              />
            ))}
          </fieldset>
        )}
        <p class={problem ? 'error' : 'hint'} role="status">
          {problem || (hasRooms && !isOnline ? OFFLINE : hasRooms && found.length === 0 ? 'No rooms match.' : '')}
        </p>
      </SheetPage>
    </form>
  );
}

type RoomChoiceProps = RoomToShare & {
  readonly name: string;
  readonly now: number;
  readonly isChosen: boolean;
  choose(): void;
};

/**
 * One room as a radio row. Somebody who is already there disables the row; somebody who was merely
 * invited does not, so the invitation can be sent again.
 */
function RoomChoice({ room, title, isThere, isInvited, invitedAt, name, now, isChosen, choose }: RoomChoiceProps) {
  // invitedAt is in seconds and now in milliseconds: 1700000000 becomes 1700000000000. A missing
  // or zero time is passed on as it is, without being multiplied.
  const invited = isInvited ? invitedNotJoinedText(invitedAt && invitedAt * 1000, now) : '';
  // Being in the room outweighs an earlier invitation, so a person who was invited and has joined
  // is shown as being here.
  const line = isThere ? `${name} is already here` : invited;
  return (
    <label class="row">
      <RoomAvatar roomId={room.roomId} title={title} />
      <span class="row-title" dir="auto">
        {title}
      </span>
      {line && <span class="row-line">{line}</span>}
      <span class="row-end">
        <input
          type="radio"
          name="inviteRoom"
          value={room.roomId}
          aria-label={[title, line].filter(Boolean).join(', ')}
          checked={isChosen}
          disabled={isThere}
          onChange={choose}
        />
      </span>
    </label>
  );
}
