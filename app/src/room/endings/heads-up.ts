import { readRecord, writeRecord } from '../../records/records.ts';
import { isRoomOver, type SavedRoom } from '../../records/saved-room.ts';
import { roomTitle } from '../../records/saved-rooms.ts';
import type { PersonStore } from '../../records/stores.ts';
import { endingOf, roomCountdown, spokenDuration } from './countdown.ts';

const TOLD = 'quendle.destruct-heads-up.';

/** Tells the person once of each room that will soon destroy itself: whatever they want to keep of it, they have to save now. */
export function destructHeadsUp(
  records: PersonStore,
  rooms: readonly SavedRoom[],
  now: number,
  tell: (room: { readonly roomId: string; readonly title: string }, text: string) => void,
): void {
  for (const room of rooms) {
    const { roomId, destruct } = room;
    const ending = destruct && !isRoomOver(room, now) ? endingOf(room) : null;
    if (!ending || roomCountdown(ending, now).stage !== 'red') continue;
    if (readRecord(records, TOLD + roomId, (at) => at) !== null) continue;
    try {
      // first: nobody should hear it every few seconds because the disk is full
      writeRecord(records, TOLD + roomId, now);
    } catch (error) {
      console.warn('Nobody could be told that a room will destroy itself:', error);
      continue;
    }
    const title = roomTitle(room);
    tell({ roomId, title }, `${title} self-destructs in ${spokenDuration(ending.endsAt - now)}.`);
  }
}
