import { sanitiseDisplayName } from '../../../lib/room/names.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';

/** The name that the person goes by in rooms. */
const KEY = 'quendle.name';

export const guestName = (store: KeyValueStore): string | null => sanitiseDisplayName(store.get(KEY));

/** Gives the name as it was kept, or null when nothing of it can be shown. */
export function saveGuestName(store: KeyValueStore, text: string): string | null {
  const name = sanitiseDisplayName(text);
  if (name) store.set(KEY, name);
  return name;
}
