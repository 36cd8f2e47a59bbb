import type { Seconds } from '../../../lib/flow/clock.ts';
import type { MUTE_LENGTHS } from '../../../lib/menu-commands.ts';
import type { PersonStore } from '../records/stores.ts';

/** The name of a person who is not signed in. */
const VISITOR = 'visitor';
const PREFIX = 'quendle.mute-until.v1.';
/** The only valid spelling of a time. */
const SECONDS = /^[1-9]\d{0,15}$/;

/** The lengths of a mute, by the names that the desktop menu has for them. */
export const MUTE_SECONDS = { '1h': 3600, '8h': 28_800, '1d': 86_400, '1w': 604_800 } as const satisfies Record<
  (typeof MUTE_LENGTHS)[number],
  number
>;

/** The account's name in records. Choices follow the account, also where all people here share a list of rooms. */
export const accountName = (account: string | null): string => account ?? VISITOR;

const nameOf = (roomId: string, account: string | null) => `${PREFIX}${accountName(account)}.${roomId}`;

export const isMute = (name: string): boolean => name.startsWith(PREFIX);

/** Null also for a text that is no time. */
function endIn(store: PersonStore, name: string): number | null {
  const text = store.get(name) ?? '';
  const end = SECONDS.test(text) ? Number(text) : null;
  return end !== null && Number.isSafeInteger(end) ? end : null;
}

/** When the room may be heard again, or null. */
export function muteEnd(store: PersonStore, roomId: string, account: string | null, now: Seconds): number | null {
  const end = endIn(store, nameOf(roomId, account));
  return end !== null && end > now ? end : null;
}

export const setMute = (store: PersonStore, roomId: string, account: string | null, until: Seconds): void =>
  store.set(nameOf(roomId, account), String(Math.floor(until)));

export function removeMute(store: PersonStore, roomId: string, account: string | null): void {
  const name = nameOf(roomId, account);
  // each removal is written down, also of what was never there
  if (store.get(name) !== null) store.remove(name);
}

/** Removes those that have ended. */
export function sweepMutes(store: PersonStore, now: Seconds): void {
  for (const name of store.keys().filter(isMute)) if ((endIn(store, name) ?? 0) <= now) store.remove(name);
}

export function nextMuteEnd(store: PersonStore, now: Seconds): number | null {
  const ends = store
    .keys()
    .filter(isMute)
    .map((name) => endIn(store, name) ?? 0);
  const next = Math.min(...ends.filter((end) => end > now));
  return Number.isFinite(next) ? next : null;
}
