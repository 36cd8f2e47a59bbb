import type { RoomSession } from '../../../../lib/session/room-session.ts';
import type { CallBar } from './call-bar.tsx';
import type { ChatDividerProps } from './chat-divider.tsx';
import { createCallChatUnread } from './chat-unread.ts';
import type { CallRoom } from './chat-width.ts';

/** The chat of a room whose call is on screen: whether one sees it, and what was said in it while one did not. */
export type CallChat = {
  readonly bar: NonNullable<CallBar['chat']>;
  /** Null where the chat has no line at its side that one can pull. */
  readonly divider: ((room: CallRoom) => ChatDividerProps) | null;
  toggle(): void;
  /** Nothing of it holds any longer: the chat has the room for itself. */
  end(): void;
};

export type CallChatNeeds = {
  readonly root: HTMLElement;
  readonly session: Pick<RoomSession, 'participant' | 'participants' | 'chat'>;
  /** The person is in the middle of a message: the chat begins open. */
  readonly isWriting: boolean;
  onChange(): void;
};

type OpenChatNeeds = Omit<CallChatNeeds, 'root' | 'isWriting'> & {
  readonly isOpen: boolean;
  show(isOpen: boolean): void;
};

export function followCallChat({ session, onChange, show, ...begin }: OpenChatNeeds): Omit<CallChat, 'divider'> {
  const { participant, participants, chat } = session;
  const unread = createCallChatUnread(participant);
  let { isOpen } = begin;

  const isAgent = (person: string) => participants().some((each) => each.participant === person && each.agent);
  const stopListening = chat.onChange(() => !isOpen && onChange());
  unread.read(chat.messages());
  show(isOpen);
  return {
    get bar() {
      return { isOpen, unread: isOpen ? { people: 0, agents: 0 } : unread.count(chat.messages(), isAgent) };
    },
    toggle() {
      isOpen = !isOpen;
      unread.read(chat.messages());
      show(isOpen);
      onChange();
    },
    end: stopListening,
  };
}

/** On a phone the call or the chat fills the room, and one press leads from one to the other. */
export function openChatInstead({ root, session, isWriting, onChange }: CallChatNeeds): CallChat {
  const chat = followCallChat({
    session,
    onChange,
    isOpen: isWriting,
    show(isOpen) {
      root.dataset.mobileView = isOpen ? 'chat' : 'call';
    },
  });
  return {
    get bar() {
      return chat.bar;
    },
    divider: null,
    toggle: chat.toggle,
    end() {
      chat.end();
      delete root.dataset.mobileView;
    },
  };
}
