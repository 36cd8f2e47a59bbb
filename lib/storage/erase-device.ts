import { deleteDB } from 'idb';
import { type Clock, pause } from '../flow/clock.ts';
import { STORE_KEY_DATABASE } from './store-key.ts';

/**
 * Lies in the clear, and outlives everything else: as long as it is there, all that this origin keeps is being removed. That takes
 * many steps, and the program may end in the middle of them.
 */
export const FORGETTING = 'quendle.forgetting';
/** Nothing is removed for a mark that was damaged. */
export const IS_FORGETTING = '1';

export function isBeingForgotten(): boolean {
  try {
    return localStorage.getItem(FORGETTING) === IS_FORGETTING;
  } catch {
    // storage is switched off
    return false;
  }
}

/** A database goes when the last one who has it open lets go. */
const LONGEST_WAIT_MS = 8000;

/**
 * To be called while no page is open. Gives the databases that could not be removed; then most records stay as well, and it may be
 * called again.
 */
export async function eraseDevice(clock: Clock): Promise<readonly string[]> {
  const names = (await indexedDB.databases()).flatMap(({ name }) => name ?? []);
  // without the key nobody could read what is still there, nor tell that it is missing
  const others = names.filter((name) => name !== STORE_KEY_DATABASE);
  const stayed = (await Promise.all(others.map((name) => remove(name, clock)))).flat();
  if (stayed.length > 0) return stayed;

  for (const name of await caches.keys()) await caches.delete(name);
  sessionStorage.clear();
  for (const key of Object.keys(localStorage)) if (key !== FORGETTING) localStorage.removeItem(key);
  const key = await remove(STORE_KEY_DATABASE, clock);
  if (key.length === 0) localStorage.removeItem(FORGETTING);
  return key;
}

/** Gives the name if it stays. */
async function remove(name: string, clock: Clock): Promise<readonly string[]> {
  try {
    const isGone = await Promise.race([deleteDB(name).then(() => true), pause(clock, LONGEST_WAIT_MS)]);
    return isGone ? [] : [name];
  } catch (error) {
    console.warn('A database could not be removed:', error);
    return [name];
  }
}
