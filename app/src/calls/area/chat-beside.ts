import type { RoomSession } from '../../../../lib/session/room-session.ts';
import type { KeyValueStore } from '../../../../lib/storage/key-value-store.ts';
import { keptChoice } from '../../../../lib/ui/kept-choice.ts';
import type { CallBar } from './call-bar.tsx';
import type { ChatDividerProps } from './chat-divider.tsx';
import { createCallChatUnread } from './chat-unread.ts';
import { type CallRoom, keptChatFraction } from './chat-width.ts';

/** The chat beside a call: whether it is open, how wide it is, and what was said in it while it was closed. */
export type ChatBeside = {
  readonly bar: NonNullable<CallBar['chat']>;
  divider(room: CallRoom): ChatDividerProps;
  toggle(): void;
  /** Nothing of it holds any longer: the chat has the room for itself. */
  end(): void;
};

export type ChatBesideNeeds = {
  readonly root: HTMLElement;
  readonly store: KeyValueStore;
  readonly session: Pick<RoomSession, 'participant' | 'participants' | 'chat'>;
  onChange(): void;
};

/** Escape leads out of the chat, unless it has closed something there. */
export const leavesChat = ({ key, isComposing, defaultPrevented, target }: KeyboardEvent): boolean =>
  key === 'Escape' &&
  !isComposing &&
  !defaultPrevented &&
  (target as Element).matches(':is(.chat-viewport, .outbox, .composer) :not(dialog *, [popover] *), .chat-viewport');

export function openChatBeside({ root, store, session, onChange }: ChatBesideNeeds): ChatBeside {
  const { participant, participants, chat } = session;
  const choice = keptChoice(store, 'quendle.call-chat-panel', ['open', 'closed']);
  const width = keptChatFraction(store);
  const unread = createCallChatUnread(participant);
  let isOpen = choice.read() === 'open';
  let fraction = width.read();

  function show(): void {
    root.dataset.callChat = isOpen ? 'open' : 'closed';
    root.style.setProperty('--call-chat-part', `${fraction ?? 0}`);
  }

  const isAgent = (person: string) => participants().some((each) => each.participant === person && each.agent);
  const stopListening = chat.onChange(() => !isOpen && onChange());
  unread.read(chat.messages());
  show();
  return {
    get bar() {
      return { isOpen, unread: isOpen ? { people: 0, agents: 0 } : unread.count(chat.messages(), isAgent) };
    },
    divider: (room) => ({
      room,
      fraction,
      resize(next) {
        fraction = next;
        show();
        onChange();
      },
      keep: () => width.keep(fraction),
    }),
    toggle() {
      isOpen = !isOpen;
      choice.keep(isOpen ? 'open' : 'closed');
      unread.read(chat.messages());
      show();
      onChange();
    },
    end() {
      stopListening();
      delete root.dataset.callChat;
      root.style.removeProperty('--call-chat-part');
    },
  };
}
