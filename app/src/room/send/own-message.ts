import { parseChatEvent } from '../../../../lib/chat/envelope.ts';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import { wipe } from '../../../../lib/crypto/bytes.ts';
import { deriveChannel, deriveRoom } from '../../../../lib/room/room-keys.ts';
import type { PendingRecord } from '../../chat/outbox/pending-message.ts';
import type { RoomContext } from '../state/room-context.ts';

/** How the outbox names the room's own conversation. */
export const MAIN_CONVERSATION = 'Chat';

/** The message that an unsent record holds, when this person can still speak for it in this room. */
export function readOwnMessage(
  { access, joined }: Pick<RoomContext, 'access' | 'joined'>,
  { id, channel, event }: PendingRecord,
): ChatMessage | null {
  if (!access || !joined) return null;
  const { roomId, roomKey } = deriveRoom(access.secret);
  const stream = deriveChannel({ id: roomId, key: roomKey }, channel === MAIN_CONVERSATION ? undefined : channel);
  try {
    const message = parseChatEvent(event, {
      roomId,
      stream,
      now: event.created_at,
      policy: access.policy ?? undefined,
    });
    return message?.id === id && message.participant === joined.session.participant ? message : null;
  } finally {
    wipe(roomKey);
    wipe(stream.key);
  }
}
