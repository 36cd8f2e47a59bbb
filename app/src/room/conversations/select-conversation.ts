import { createLife, type Life } from '../../../../lib/flow/life.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { OpenConversation } from '../../conversation/open-conversation.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { keepLastChannel } from '../../records/channel-reads.ts';
import { MAIN_CONVERSATION } from './conversation-list.ts';
import type { RoomConversations } from './room-conversations.ts';

/** Which of the room's conversations is on screen, or will be when the room is. */
export type ConversationChoice = {
  /** By its name. */
  readonly current: string;
  selectConversation(name: string): void;
  /** What can be done in the one on screen is another now. */
  showAgain(): void;
  onChange(listener: () => void): () => void;
};

export type ConversationChoiceNeeds = {
  readonly conversations: RoomConversations;
  /** Until its time on screen ends. */
  show(open: OpenConversation, shown: Life): void;
};

export function chooseConversation(room: OpenRoom, needs: ConversationChoiceNeeds): ConversationChoice {
  const { session, person, page } = room;
  const changes = createListeners('choice of a conversation');
  let current = MAIN_CONVERSATION;
  let isRoomShown = false;
  let onScreen = createLife();

  function put(): void {
    void onScreen.close();
    onScreen = createLife();
    if (isRoomShown) needs.show(needs.conversations.named(current), onScreen);
  }

  page.stage.whileShown(room, (shown) => {
    isRoomShown = true;
    put();
    shown.onClose(() => {
      isRoomShown = false;
      void onScreen.close();
    });
  });

  return {
    get current() {
      return current;
    },
    selectConversation(name) {
      if (name === current) return;
      current = name;
      put();
      changes.tell();
      keepLastChannel(person.records, session.roomId, name === MAIN_CONVERSATION ? null : name);
    },
    showAgain: put,
    onChange: changes.add,
  };
}
