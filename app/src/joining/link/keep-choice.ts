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
    on: 'On: this device keeps the room’s key for twelve hours after each visit, so your rooms list can check for new messages and tell you about them with no tab open. Forgetting the room throws the key away.',
    off: 'Off: this device only holds the room’s key while a tab is open on it. Until you switch this on, your rooms list cannot check this room and nothing will tell you about it.',
  },
} as const;

/** Null for whoever keeps the room, or has a link of their own to it: they would lose it. */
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
