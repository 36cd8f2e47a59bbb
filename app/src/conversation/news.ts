import type { ConversationEntry } from '../../../lib/chat/conversation-view.ts';
import type { ChatMessage } from '../../../lib/chat/message.ts';

/** What is new to somebody in a conversation, by how far they had read it when this was asked for. */
export type News = {
  /** Whoever has read nothing yet begins with the newest message. */
  readonly hasRead: boolean;
  /** The first message that counts as unread. */
  first(messages: readonly ChatMessage[]): ConversationEntry | null;
};
