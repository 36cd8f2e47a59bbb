import { part } from '../../../../lib/flow/parts.ts';
import type { SentMessage } from '../../conversation/log/find-message.ts';
import { conversationScreen, messageBox } from '../../conversation/page-parts.ts';
import { roomFiles } from '../../files/room-parts.ts';
import { personNotices } from '../../notifications/person-parts.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { mayMoveFocus } from '../../shell/focus-unasked.ts';
import { byId } from '../../shell/page-elements.ts';
import { roomControl } from '../control/room-parts.ts';
import { roomEnding } from '../endings/room-parts.ts';
import { roomMove } from '../facts/room-parts.ts';
import { placeInList, tasksInRoom } from '../host.ts';
import { addressIn, roomPhotos, showPerson } from '../people/room-parts.ts';
import { MAIN_CONVERSATION } from './conversation-list.ts';
import { showConversationTabs } from './conversation-tabs.tsx';
import { followConversations } from './follow-conversations.ts';

export const allConversations = part('conversations of a room', (room: OpenRoom) => {
  const { page, person } = room;
  const ending = roomEnding.of(room);
  const { keeper, hosts } = roomControl.of(room);
  // before anything is shown: in a room that is new on this device, the account may know what was read
  const { news, reads } = placeInList.of(room);
  const composer = messageBox.of(page);
  const conversations = followConversations(room, {
    files: roomFiles.of(room),
    composer,
    photos: roomPhotos.of(room),
    keeper,
    hosts,
    news,
    showPerson: (writer) => showPerson(room, writer),
    addressOf: addressIn(room),
    giveTask: tasksInRoom.of(room).offerMessage,
    waitsFor: roomMove.of(room).waitsFor,
    show: (open, shown) => conversationScreen.of(page).show(open, shown, ending?.destruct ? ending.endsAt : undefined),
    noteReading: reads,
    viewport: byId('chatViewport'),
    tellNews: (news) => personNotices.of(person).follow(news, room),
  });
  showConversationTabs(room, byId('conversations'), conversations);
  page.stage.whileShown(room, () => mayMoveFocus(page.window.document) && composer.focus());
  return conversations;
});

/** Turns to the room's own conversation. */
export const showChat = (room: OpenRoom): void => allConversations.of(room).selectConversation(MAIN_CONVERSATION);

const MESSAGE_NOT_HERE =
  'The message is outside the room history currently available. Search or restore older history in this room.';

/** Leads to a message of the room's own conversation. */
export async function showMessage(room: OpenRoom, message: SentMessage): Promise<void> {
  const { stage } = room.page;
  // the person may have gone elsewhere while the room opened
  if (stage.shown !== room) return;
  showChat(room);
  const isFound = await conversationScreen.of(room.page).leadTo(message);
  if (!isFound && stage.shown === room) room.say({ kind: 'problem', text: MESSAGE_NOT_HERE });
}
