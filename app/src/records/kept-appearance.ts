import type { RoomLogo } from '../../../lib/chat/room-logo.ts';
import type { RoomName } from '../../../lib/chat/room-name.ts';
import { isRecord } from '../../../lib/check.ts';
import { readLink } from '../../../lib/home-node/any-link.ts';
import { sanitiseDisplayName } from '../../../lib/room/names.ts';
import { readRecord, writeRecord } from './records.ts';
import { loadSavedRoom, writeSavedRoom } from './saved-room.ts';
import type { PersonStore } from './stores.ts';

/** The name and the logo that its members gave a room last. Callers that follow the room check what is kept. */

const NAME = 'quendle.room-name.v1.';
const LOGO = 'quendle.room-logo.v1.';
/** How many logos are kept. Each may take twenty kilobytes, and relays tell them again. */
const MOST_LOGOS = 64;

export const keptRoomName = (store: PersonStore, roomId: string): unknown => readRecord(store, NAME + roomId, asItIs);

export const keptRoomLogo = (store: PersonStore, roomId: string): unknown => readRecord(store, LOGO + roomId, asItIs);

/** The name that its members gave the room, as plain text. Null when this device has heard of none. */
export function nameByPeople(store: PersonStore, roomId: string): string | null {
  const kept = keptRoomName(store, roomId);
  return isRecord(kept) ? sanitiseDisplayName(kept.name) : null;
}

/**
 * Keeps the name that its members gave the room, also in the list. Without a name, the room is called there as its link calls it.
 */
export function keepRoomName(store: PersonStore, roomId: string, change: RoomName | null): void {
  orWarn(() => {
    keep(store, NAME + roomId, change);
    const saved = loadSavedRoom(store, roomId);
    if (saved) writeSavedRoom(store, { ...saved, name: change?.name ?? readLink(saved.link)?.name ?? undefined });
  });
}

/** Keeps a room's logo, in place of others when there are many. */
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

/** Warns of what could not be kept. The room goes on without it. */
function orWarn(keep: () => void): void {
  try {
    keep();
  } catch (error) {
    console.warn('The room’s name or logo could not be kept:', error);
  }
}
