import { part } from '../../../../lib/flow/parts.ts';
import { roomRelay } from '../../call-relay-node/room-parts.ts';
import { roomCall } from '../../calls/room-parts.ts';
import { roomFiles } from '../../files/room-parts.ts';
import { homeOfWindow } from '../../home-server/page-parts.ts';
import { personNotifications } from '../../notifications/person-parts.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { actingPerson, openRelaySettings, openSettings } from '../../open/page-parts.ts';
import { keyChecks } from '../checks/room-parts.ts';
import { roomControl } from '../control/room-parts.ts';
import { allConversations } from '../conversations/room-parts.ts';
import { endRoom } from '../endings/room-parts.ts';
import { roomMove } from '../facts/room-parts.ts';
import { placeInList, tasksInRoom, waysIntoRoom } from '../host.ts';
import { commandsOnScreen } from '../page-parts.ts';
import { roomPhotos, showPerson } from '../people/room-parts.ts';
import { openShareProfile } from '../people/share-profile-sheet.tsx';
import { leaveRoom } from './leave-room.ts';
import { createRoomDetails } from './show-details.tsx';

/** Leaves the room, not only the screen. Asks first. */
export function leaveForGood(room: OpenRoom): void {
  const { leave, tidyUp } = placeInList.of(room);
  void leaveRoom(room, { leave, tidyUp: () => tidyUp(endRoom.of(room)()?.endNow) });
}

/** Gives what opens them. */
export const roomDetails = part('details of a room', (room: OpenRoom) => {
  const { person, page } = room;
  const call = roomCall.of(room);
  const people = actingPerson.of(page);
  const { asks, keep, replaceKey, invite } = waysIntoRoom.of(room);
  const openRouting = async () => {
    const { openRoutingDialog } = await import('../../home-server/routing-dialog.tsx');
    openRoutingDialog(room, homeOfWindow.of(page), () => call.own !== null);
  };
  return createRoomDetails(room, {
    leave: () => leaveForGood(room),
    replaceKey,
    openAccount: () => void openSettings.of(page)('account'),
    // once the room has a new key, another one is on screen
    invite: invite && (() => commandsOnScreen.of(page).current?.invite?.()),
    files: roomFiles.of(room),
    photos: roomPhotos.of(room),
    checks: keyChecks.of(room),
    showPerson: (writer) => showPerson(room, writer),
    shareProfile: () => void openShareProfile(room, people),
    people,
    get ending() {
      return endRoom.of(room)();
    },
    appearance: placeInList.of(room).appearance,
    call,
    control: roomControl.of(room),
    tasks: tasksInRoom.of(room),
    conversations: allConversations.of(room),
    openRelays: () => openRelaySettings.of(page)(),
    move: roomMove.of(room),
    get openRouting() {
      return person.account.current && openRouting;
    },
    notifications: personNotifications.of(person),
    asks,
    keep,
    shareRelay: roomRelay.of(room).shareChoice,
  });
});
