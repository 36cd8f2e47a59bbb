import { createLife } from '../../../lib/flow/life.ts';
import type { RoomSession } from '../../../lib/session/room-session.ts';
import type { Conversation } from './conversation.ts';

/** For tests: a room's own conversation, or one beside it, without the room around it. */
export function conversationIn(session: RoomSession, channel?: string): Conversation {
  return {
    key: channel ?? session.roomId,
    name: channel ?? 'Chat',
    title: channel ?? 'Saturday workshop',
    log: channel === undefined ? session.chat : session.channel(channel),
    me: session.participant,
    people: session.participants,
    photoOf: () => null,
    onPeople: session.onChange,
    connection: { connected: true, onConnection: () => () => {} },
    ensureKey: session.ensureKey,
    ensureAccess: session.ensureCredential,
    publish: session.publish,
    isKept: async () => false,
    life: createLife(),
  };
}
