import { sanitiseDisplayName } from '../../../lib/room/names.ts';
import type { PersonStore } from '../records/stores.ts';

/** The name that the person goes by in rooms. */
const KEY = 'quendle.name';

export const guestName = (store: PersonStore): string | null => sanitiseDisplayName(store.get(KEY));

/** Gives the name as it was kept, or null when nothing of it can be shown. */
export function saveGuestName(store: PersonStore, text: string): string | null {
  const name = sanitiseDisplayName(text);
  if (name) store.set(KEY, name);
  return name;
}
