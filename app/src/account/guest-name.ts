import { sanitiseDisplayName } from '../../../lib/room/names.ts';
import type { PersonStore } from '../records/stores.ts';

/** The name that the person goes by in rooms. */
const KEY = 'quendle.name';
/** Whose name it is, once they have signed out. */
const OF = 'quendle.name-of';

export const guestName = (store: PersonStore): string | null => sanitiseDisplayName(store.get(KEY));

/** Gives the name as it was kept, or null when nothing of it can be shown. */
export function saveGuestName(store: PersonStore, text: string): string | null {
  const name = sanitiseDisplayName(text);
  if (name) {
    store.set(KEY, name);
    store.remove(OF);
  }
  return name;
}

/** The person signs out. They keep their name where they are in rooms by that alone. */
export const leaveName = (store: PersonStore, pubkey: string): void => store.set(OF, pubkey);

/** A person signs in. The name of another one, who has signed out, is not theirs. */
export function forgetOthersName(store: PersonStore, pubkey: string): void {
  const owner = store.get(OF);
  if (owner !== null && owner !== pubkey) store.remove(KEY);
  store.remove(OF);
}
