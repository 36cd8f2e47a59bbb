import type { ChatMessage } from '../../../../lib/chat/message.ts';
import type { Conversation } from '../conversation.ts';
import type { PendingRecord } from '../outbox/pending-message.ts';

/** The message that an unsent record holds, when this person can still speak for it in its conversation. */
export function readOwnMessage(
  { log, me }: Pick<Conversation, 'log' | 'me'>,
  { id, event }: Pick<PendingRecord, 'id' | 'event'>,
): ChatMessage | null {
  const message = log.read(event);
  return message?.id === id && message.participant === me ? message : null;
}
