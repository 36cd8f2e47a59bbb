import type { KeyValueStore } from '../../../../lib/storage/key-value-store.ts';
import { keptChoice } from '../../../../lib/ui/kept-choice.ts';
import { type CallChat, type CallChatNeeds, followCallChat } from './call-chat.ts';
import { keptChatFraction } from './chat-width.ts';

/** Escape leads out of the chat, unless it has closed something there. */
export const leavesChat = ({ key, isComposing, defaultPrevented, target }: KeyboardEvent): boolean =>
  key === 'Escape' &&
  !isComposing &&
  !defaultPrevented &&
  (target as Element).matches(':is(.chat-viewport, .outbox, .composer) :not(dialog *, [popover] *), .chat-viewport');

/** In a wide window the chat stands beside the call: whether it is open and how wide it is stays as the person chose. */
export function openChatBeside({
  root,
  store,
  session,
  isWriting,
  onChange,
}: CallChatNeeds & { readonly store: KeyValueStore }): CallChat {
  const choice = keptChoice(store, 'quendle.call-chat-panel', ['open', 'closed']);
  const width = keptChatFraction(store);
  let fraction = width.read();

  const showWidth = () => root.style.setProperty('--call-chat-part', `${fraction ?? 0}`);

  const chat = followCallChat({
    session,
    onChange,
    isOpen: isWriting || choice.read() === 'open',
    show(isOpen) {
      root.dataset.callChat = isOpen ? 'open' : 'closed';
    },
  });
  showWidth();
  return {
    get bar() {
      return chat.bar;
    },
    divider: (room) => ({
      room,
      fraction,
      resize(next) {
        fraction = next;
        showWidth();
        onChange();
      },
      keep: () => width.keep(fraction),
    }),
    toggle() {
      chat.toggle();
      choice.keep(chat.bar.isOpen ? 'open' : 'closed');
    },
    end() {
      chat.end();
      delete root.dataset.callChat;
      root.style.removeProperty('--call-chat-part');
    },
  };
}
