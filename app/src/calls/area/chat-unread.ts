import { type ConversationEntry, entriesSince } from '../../../../lib/chat/conversation-view.ts';
import type { ChatMessage } from '../../../../lib/chat/message.ts';

export type Unread = { readonly people: number; readonly agents: number };

/** What others write while the chat beside a call is closed. */
export type CallChatUnread = {
  /** Whoever looks at the chat has read all of it. */
  read(messages: readonly ChatMessage[]): void;
  count(messages: readonly ChatMessage[], isAgent: (participant: string) => boolean): Unread;
};

export function createCallChatUnread(me: string): CallChatUnread {
  let readUntil = 0;
  /** Of that last second: more may be said in it. */
  let known = new Set<string>();
  const isNews = ({ key, original, retracted }: ConversationEntry) =>
    !known.has(key) && !retracted && original.participant !== me;
  return {
    read(messages) {
      readUntil = messages.at(-1)?.sentAt ?? 0;
      known = new Set(entriesSince(messages, readUntil).map(({ key }) => key));
    },
    count(messages, isAgent) {
      const news = entriesSince(messages, readUntil).filter(isNews);
      const agents = news.filter(({ original }) => isAgent(original.participant)).length;
      return { people: news.length - agents, agents };
    },
  };
}

const LARGEST_BADGE = 99;
export const badgeText = (count: number): string => (count > LARGEST_BADGE ? `${LARGEST_BADGE}+` : `${count}`);

/** What the button says to those who do not see its badges. */
export function chatToggleName(isOpen: boolean, { people, agents }: Unread): string {
  const parts = [isOpen ? 'Chat' : 'Open chat'];
  if (people + agents > 0) parts.push(`${people + agents} unread`);
  if (agents > 0) parts.push(`${agents} from agents`);
  return parts.join(', ');
}
