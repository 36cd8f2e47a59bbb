import type { RoomContext } from '../../open/room-context.ts';

/** What was asked for, and where the person waits. */
export type OpenedLink = Pick<RoomContext, 'link' | 'show'>;

/** The link opens no room, whether or not a member answers. */
export class UselessLinkError extends Error {
  override readonly name = 'UselessLinkError';
}

export const FALSE_KEEPER = 'This link names another keeper for a room that you know. Open the room from Chats.';
export const OTHER_PEOPLE = 'This link says otherwise who may be in a room that you know. Open the room from Chats.';
