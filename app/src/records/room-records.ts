import { recordOfRoom } from './saved-room.ts';
import type { PersonStore } from './stores.ts';
import { rowOf } from './table.ts';

/** Removes a person's records of the room, but for invitations, which have names of their own (`kept-admissions.ts`). */
export function forgetRoomRecords(store: PersonStore, roomId: string): void {
  const names = store.keys().filter((name) => rowOf(name)?.room && name.includes(roomId));
  for (const name of roomLast(roomId, names)) store.remove(name);
}

/**
 * Puts the room's own record last. While that stands in the list, a program that ended in the middle finds what is left of the
 * others.
 */
export function roomLast(roomId: string, names: readonly string[]): readonly string[] {
  const room = recordOfRoom(roomId);
  return [...names.filter((name) => name !== room), room];
}
