import type { ConversationEntry } from '../../../lib/chat/conversation-view.ts';
import type { ChatMessage } from '../../../lib/chat/message.ts';

/** What is new to the person in a conversation, by how far they had read it when this was asked for. */
export type News = {
  /** False for a person who has read nothing yet. They begin with the newest message. */
  readonly hasRead: boolean;
  /** The first message that counts as unread. */
  first(messages: readonly ChatMessage[]): ConversationEntry | null;
};
