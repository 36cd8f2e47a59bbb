import type { ChatMessage } from '../../../../lib/chat/message.ts';
import type { RoomContext } from '../../open/room-context.ts';
import type { PendingRecord } from '../outbox/pending-message.ts';

/** How the outbox names the room's own conversation. */
export const MAIN_CONVERSATION = 'Chat';

/** The message that an unsent record holds, when this person can still speak for it in this room. */
export function readOwnMessage(
  { joined }: Pick<RoomContext, 'joined'>,
  { id, channel, event }: PendingRecord,
): ChatMessage | null {
  if (!joined) return null;
  const { session } = joined;
  const conversation = channel === MAIN_CONVERSATION ? session.chat : session.channel(channel);
  const message = conversation.read(event);
  return message?.id === id && message.participant === session.participant ? message : null;
}
