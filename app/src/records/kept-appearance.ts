import type { RoomLogo } from '../../../lib/chat/room-logo.ts';
import type { RoomName } from '../../../lib/chat/room-name.ts';
import { isRecord } from '../../../lib/check.ts';
import { readLink } from '../../../lib/home-node/any-link.ts';
import { sanitiseDisplayName } from '../../../lib/room/names.ts';
import { readRecord, writeRecord } from './records.ts';
import { loadSavedRoom, writeSavedRoom } from './saved-room.ts';
import type { PersonStore } from './stores.ts';

/** What the people of a room last called it, and the picture that they gave it. Whoever follows them checks what is kept. */

const NAME = 'quendle.room-name.v1.';
const LOGO = 'quendle.room-logo.v1.';
/** Each may take twenty kilobytes, and relays tell them again. */
const MOST_LOGOS = 64;

export const keptRoomName = (store: PersonStore, roomId: string): unknown => readRecord(store, NAME + roomId, asItIs);

export const keptRoomLogo = (store: PersonStore, roomId: string): unknown => readRecord(store, LOGO + roomId, asItIs);

/** The same as plain text, or null when they gave it none that this device has heard of. */
export function nameByPeople(store: PersonStore, roomId: string): string | null {
  const kept = keptRoomName(store, roomId);
  return isRecord(kept) ? sanitiseDisplayName(kept.name) : null;
}

/** The saved room is called so as well; without a name, as its link calls it. */
export function keepRoomName(store: PersonStore, roomId: string, change: RoomName | null): void {
  orWarn(() => {
    keep(store, NAME + roomId, change);
    const saved = loadSavedRoom(store, roomId);
    if (saved) writeSavedRoom(store, { ...saved, name: change?.name ?? readLink(saved.link)?.name ?? undefined });
  });
}

/** In place of others, when there are many. */
export function keepRoomLogo(store: PersonStore, roomId: string, change: RoomLogo | null): void {
  orWarn(() => {
    const others = store.keys().filter((name) => name.startsWith(LOGO) && name !== LOGO + roomId);
    for (const name of others.slice(0, change ? 1 - MOST_LOGOS : 0)) store.remove(name);
    keep(store, LOGO + roomId, change);
  });
}

const keep = (store: PersonStore, record: string, change: RoomName | RoomLogo | null): void =>
  change ? writeRecord(store, record, change) : store.remove(record);

const asItIs = (value: unknown) => value;

/** The room goes on without it. */
function orWarn(keep: () => void): void {
  try {
    keep();
  } catch (error) {
    console.warn('The room’s name or logo could not be kept:', error);
  }
}
