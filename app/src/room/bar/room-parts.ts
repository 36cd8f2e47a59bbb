import { part } from '../../../../lib/flow/parts.ts';
import { leaveLabel, menuKey } from '../../../../lib/menu-commands.ts';
import { isPrivateChat } from '../../../../lib/room/access/room-policy.ts';
import { roomBoard } from '../../boards/room-parts.ts';
import { CALL_BUTTONS } from '../../calls/call-words.ts';
import { callScreen, roomCall } from '../../calls/room-parts.ts';
import { conversationSearch } from '../../conversation/page-parts.ts';
import { personNotifications } from '../../notifications/person-parts.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { byId } from '../../shell/page-elements.ts';
import { keyChecks } from '../checks/room-parts.ts';
import { allConversations } from '../conversations/room-parts.ts';
import { leaveForGood, roomDetails } from '../details/room-parts.ts';
import { endRoom, roomEnding } from '../endings/room-parts.ts';
import { roomFacts } from '../facts/room-parts.ts';
import { meetingElsewhere, placeInList, projectsOfRoom, tasksInRoom, waysIntoRoom } from '../host.ts';
import { commandsOnScreen, type RoomCommands } from '../page-parts.ts';
import { roomBar } from './room-bar.tsx';

/** What the window's menus and the room's own bar can do with it. */
export const roomCommands = part('menus of a room', (room: OpenRoom): RoomCommands => {
  const { session, person, page, access } = room;
  const call = roomCall.of(room);
  const inList = placeInList.of(room);
  const details = roomDetails.of(room);
  return {
    notifications: personNotifications.of(person).in(session.roomId),
    shareRelays: roomFacts.of(room).shareRelays,
    call: call.press,
    joinCall: call.join,
    compareWords: keyChecks.of(room).compare,
    inviteToRoom: meetingElsewhere.of(room).chooseRoomFor,
    get callLabel() {
      return CALL_BUTTONS[call.action].text;
    },
    search: conversationSearch.of(page).open,
    invite: waysIntoRoom.of(room).invite,
    details: () => details(),
    get addAgent() {
      return allConversations.of(room).hasAgents ? () => details('agents') : null;
    },
    leaveRoom: () => leaveForGood(room),
    leaveLabel: leaveLabel(isPrivateChat(access?.policy, session.participant)),
    pin: inList.pin,
    get isPinned() {
      return inList.isPinned;
    },
  };
});

/** Gives them to the window's menus while the room is on screen. */
export function menusOfRoom(room: OpenRoom): void {
  const { person, page } = room;
  const commands = roomCommands.of(room);
  const { offer } = commandsOnScreen.of(page);
  page.stage.whileShown(room, (shown) => {
    const offerAgain = () => offer(commands);
    offerAgain();
    shown.onClose(roomCall.of(room).onChange(offerAgain));
    shown.onClose(personNotifications.of(person).onChange(offerAgain));
    shown.onClose(placeInList.of(room).onPinned(offerAgain));
    shown.onClose(allConversations.of(room).onChange(offerAgain));
    shown.onClose(() => offer(null));
  });
}

export function barOfRoom(room: OpenRoom): void {
  const { stage, window } = room.page;
  const commands = roomCommands.of(room);
  roomBar(room, byId('roomBar'), {
    ending: roomEnding.of(room),
    conversations: allConversations.of(room),
    leave: () => stage.show(null),
    inRoom: {
      keyOf: (command) => menuKey(command, window.quendleDesktop),
      search: commands.search,
      details: commands.details,
      invite: commands.invite,
      notifications: commands.notifications,
      addAgent: () => commands.addAgent,
      newTask: tasksInRoom.of(room).newTask,
      addToProject: projectsOfRoom.of(room).add,
      pin: commands.pin,
      isPinned: () => commands.isPinned,
      leaveRoom: commands.leaveRoom,
      leaveLabel: commands.leaveLabel,
      call: roomCall.of(room),
      callViews: callScreen.of(room).views,
      board: roomBoard.of(room),
      endRoom() {
        const ending = endRoom.of(room)();
        return ending && (() => void ending.endRoom(() => {}));
      },
    },
  });
}
