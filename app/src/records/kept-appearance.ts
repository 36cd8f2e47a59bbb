import type { RoomLogo } from '../../../lib/chat/room-logo.ts';
import type { RoomName } from '../../../lib/chat/room-name.ts';
import { readRecord, writeRecord } from './records.ts';
import { loadSavedRoom, writeSavedRoom } from './saved-room.ts';
import type { PersonStore } from './stores.ts';

/** What the people of a room last called it, and the picture that they gave it. Whoever follows them checks what is kept. */

const NAME = 'quendle.room-name.v1.';
const LOGO = 'quendle.room-logo.v1.';

export const keptRoomName = (store: PersonStore, roomId: string): unknown => readRecord(store, NAME + roomId, asItIs);

export const keptRoomLogo = (store: PersonStore, roomId: string): unknown => readRecord(store, LOGO + roomId, asItIs);

/** The saved room is called so as well. */
export function keepRoomName(store: PersonStore, roomId: string, change: RoomName): void {
  orWarn(() => {
    writeRecord(store, NAME + roomId, change);
    const saved = loadSavedRoom(store, roomId);
    if (saved) writeSavedRoom(store, { ...saved, name: change.name });
  });
}

export const keepRoomLogo = (store: PersonStore, roomId: string, change: RoomLogo): void =>
  orWarn(() => writeRecord(store, LOGO + roomId, change));

const asItIs = (value: unknown) => value;

/** The room goes on without it. */
function orWarn(keep: () => void): void {
  try {
    keep();
  } catch (error) {
    console.warn('The room’s name or logo could not be kept:', error);
  }
}
