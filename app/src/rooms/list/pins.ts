import { isHexKey } from '../../../../lib/check.ts';
import { readRecord, writeRecord } from '../../records/records.ts';
import type { PersonStore } from '../../records/stores.ts';

/** The rooms that a person has put above the others. */

const PINS = 'quendle.pinned-rooms.v1';

export const pinnedRooms = (store: PersonStore): ReadonlySet<string> =>
  new Set(readRecord(store, PINS, (value) => (Array.isArray(value) ? value.filter(isHexKey) : null)));

export function pinRoom(store: PersonStore, roomId: string, isPinned: boolean): void {
  const pins = pinnedRooms(store);
  if (pins.has(roomId) === isPinned) return;
  const others = [...pins].filter((each) => each !== roomId);
  writeRecord(store, PINS, isPinned ? [...others, roomId] : others);
}
