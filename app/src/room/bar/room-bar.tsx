import type { ComponentChildren } from 'preact';
import { isPrivateChat } from '../../../../lib/room/access/room-policy.ts';
import type { RoomBoard } from '../../boards/room-board/room-board.ts';
import { onCallWithText } from '../../calls/call-words.ts';
import type { RoomCall } from '../../calls/room-call.ts';
import { labelsInRoom } from '../../conversation/log/person-label.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { MAIN_CONVERSATION, wordsOf } from '../conversations/conversation-list.ts';
import type { FollowedConversations } from '../conversations/follow-conversations.ts';
import type { RoomEnding } from '../endings/countdown.ts';
import { FusePill } from '../endings/fuse-pill.tsx';
import { drawRoomBar, type RoomBarActions } from './bar-view.tsx';
import { kindOfChat, whoIsHere } from './who-line.ts';

type RoomBarNeeds = Pick<RoomBarActions, 'leave'> & {
  readonly conversations: Pick<FollowedConversations, 'current' | 'onChange'>;
  readonly ending: RoomEnding | null;
  readonly inRoom: Omit<NonNullable<RoomBarActions['inRoom']>, 'call' | 'board'> & {
    readonly call: RoomCall;
    readonly board: RoomBoard;
  };
};

/** Says over the conversation which room it is, who is there and how long it lasts, while the room is on screen. */
export function roomBar(
  room: OpenRoom,
  element: HTMLElement,
  { ending, leave, inRoom, conversations }: RoomBarNeeds,
): void {
  const { session, transport, page } = room;
  const ends = ending && <FusePill id="roomEndsLine" ending={ending} seconds={page.seconds} />;
  page.stage.whileShown(room, (shown) => {
    function draw(): void {
      const who = transport.connected ? whoIsThere() : 'Connecting to the room’s relays…';
      drawRoomBar(
        element,
        { title: room.title, logo: room.logo, roomId: session.roomId, who, ends },
        { leave, inRoom },
      );
    }
    function whoIsThere(): ComponentChildren {
      const { call } = inRoom;
      const others = call.own?.others.map(({ participant }) => labelsInRoom(session)(participant)) ?? [];
      // whoever is called in a private chat is in sight
      const isPrivate = isPrivateChat(room.access?.policy, session.participant);
      if (call.own && !(isPrivate && others.length === 0)) return onCallWithText(others);
      if (isPrivate && conversations.current === MAIN_CONVERSATION) return kindOfChat(room.access?.policy);
      return (
        <>
          <bdi>{wordsOf(conversations.current).label}</bdi> · {whoIsHere(session.participants())}
        </>
      );
    }
    for (const end of [
      inRoom.call.onChange(draw),
      inRoom.board.onChange(draw),
      room.on('title', draw),
      room.on('logo', draw),
      transport.onConnection(draw),
      conversations.onChange(draw),
    ]) {
      shown.onClose(end);
    }
    draw();
  });
}
