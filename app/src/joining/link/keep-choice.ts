import type { OpenRoom } from '../../open/open-room.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import { setRoomKept } from '../../records/saved-rooms.ts';
import { keepAccess } from './keep-access.ts';

export type KeepChoice = {
  readonly isOn: boolean;
  /** What that means. */
  readonly hint: string;
  choose(on: boolean): void;
};

const HINTS = {
  group: {
    on: 'This device remembers your membership until you forget the room. You can return when everyone else is offline.',
    off: 'Membership is kept only for this tab. You can use the group invitation to return later.',
  },
  personal: {
    on: 'On: for twelve hours after each visit, your rooms list checks for new messages and tells you about them with no tab open. This device keeps the room’s key until you forget the room, so that you can read what was said.',
    off: 'Off: with no tab open, your rooms list soon stops checking this room, and nothing will tell you about new messages.',
  },
} as const;

/** Null for the keeper, and for members with a link of their own: they would lose it. */
export function keepChoice({ access, session, person, page }: OpenRoom): KeepChoice | null {
  const { records } = person;
  const saved = access && loadSavedRoom(records, access.roomId);
  if (!saved || !access.invitation || access.approved || session.keepsRoom || access.inviterSk) return null;
  const isOn = saved.keep === true;
  const hints = HINTS[access.invitation.persistent ? 'group' : 'personal'];
  return {
    isOn,
    hint: isOn ? hints.on : hints.off,
    choose(on) {
      setRoomKept(records, access.roomId, on);
      if (on) keepAccess({ store: records, clock: page.clock }, access);
    },
  };
}
