import type { ConversationLog } from '../../../lib/chat/conversation-log.ts';
import type { RoomSession } from '../../../lib/room/session/room-session.ts';
import type { StillImage } from '../../../lib/room/wire/roster-profile.ts';

/** A saved room as the room list sees it: nobody in the room is told that anybody looks. */
export interface RoomWatch {
  readonly roomId: string;
  /** What its people call it now. Null while only the link names it. */
  readonly name: string | null;
  /** Null for none, undefined while this device does not know. */
  readonly logo: StillImage | null | undefined;
  /** Null in a quiet room, whose messages never were on relays. */
  readonly chat: ConversationLog | null;
  /** Everybody who is there now. The same array until something changes. */
  present(): ReturnType<RoomSession['participants']>;
  /** What came since the person read here last. */
  unread(read: ReadUpTo): UnreadCounts;
  /** May be called twice. */
  close(): void;
}

/** How far somebody has read, in whole seconds, with the ids that they have read of those of the very last one. */
export type ReadUpTo = { readonly readAt: number; readonly readIds: readonly string[] };

export type UnreadCounts = {
  readonly people: number;
  /** Only what programs said to the reader. */
  readonly agents: number;
};
