import type { Seconds } from '../../../../lib/flow/clock.ts';
import type { SecondHand } from '../../../../lib/flow/second-hand.ts';
import type { Person } from '../../account/person.ts';
import type { Notices } from '../../notifications/notices.ts';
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
  now: Seconds,
  tell: (room: { readonly roomId: string; readonly title: string }, text: string) => void,
): void {
  for (const room of rooms) {
    const { roomId, destruct } = room;
    const ending = destruct && !isRoomOver(room, now) ? endingOf(room) : null;
    if (!ending || roomCountdown(ending, now).stage !== 'red') continue;
    if (readRecord(records, TOLD + roomId, (at) => at) !== null) continue;
    try {
      // this comes first: the person should not hear it every few seconds because the disk is full
      writeRecord(records, TOLD + roomId, now);
    } catch (error) {
      console.warn('Nobody could be told that a room will destroy itself:', error);
      continue;
    }
    const title = roomTitle(room);
    tell({ roomId, title }, `${title} self-destructs in ${spokenDuration(ending.endsAt - now)}.`);
  }
}

export type DestructWarningsNeeds = {
  readonly seconds: SecondHand;
  /** The rooms of the person's list, as they were read last. */
  rooms(): readonly SavedRoom[];
  readonly notify: Notices['willDestruct'];
};

const LOOK_SECONDS = 10;

/**
 * Warns the person of each room that will soon destroy itself, as long as they act here. Gives how to take a room's warning off
 * the screen.
 */
export function warnOfSelfDestructs(
  person: Pick<Person, 'records' | 'onClose'>,
  { seconds, rooms, notify }: DestructWarningsNeeds,
): (roomId: string) => void {
  const warnings = new Map<string, () => void>();
  const look = (now: number) =>
    destructHeadsUp(person.records, rooms(), now, (room, text) => warnings.set(room.roomId, notify(room, text)));
  person.onClose(seconds.listen((now) => now % LOOK_SECONDS === 0 && look(now)));
  return (roomId) => warnings.get(roomId)?.();
}
