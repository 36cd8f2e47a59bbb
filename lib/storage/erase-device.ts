import { deleteDB } from 'idb';
import { type Clock, pause } from '../flow/clock.ts';
import { COPY_DATABASE, createCopyDatabase } from './copy-database.ts';
import {
  FORGETTING,
  forgetRecords,
  IS_FORGETTING,
  isForgottenAlready,
  type KeptRecords,
  markForgetting,
} from './forget-records.ts';
import { STORE_KEY_DATABASE } from './store-key.ts';

export function isBeingForgotten(): boolean {
  try {
    return localStorage.getItem(FORGETTING) === IS_FORGETTING;
  } catch {
    // storage is switched off
    return false;
  }
}

const keptRecords = (clock: Clock): KeptRecords => ({
  storage: () => localStorage,
  database: createCopyDatabase(),
  clock,
});

/** Whatever ends the program from now on, the next start goes on with it. `setMark` writes the mark. */
export async function beginForgetting(clock: Clock, setMark: () => void): Promise<void> {
  try {
    await markForgetting(keptRecords(clock), setMark);
  } catch (error) {
    // on a full disk, space comes from what is removed next
    console.warn('That this browser is to forget is not on the disk yet:', error);
    setMark();
  }
}

/** A database goes when the last one who has it open lets go. */
const LONGEST_WAIT_MS = 8000;

/**
 * To be called while no page is open. Gives the databases that could not be removed; then most records stay as well, and it may be
 * called again.
 */
export async function eraseDevice(clock: Clock): Promise<readonly string[]> {
  const records = keptRecords(clock);
  try {
    if (await isForgottenAlready(records)) {
      localStorage.clear();
      return [];
    }
    const names = (await indexedDB.databases()).flatMap(({ name }) => name ?? []);
    // without the key nobody could read what is still there, nor tell that it is missing
    const others = names.filter((name) => name !== STORE_KEY_DATABASE && name !== COPY_DATABASE);
    const stayed = (await Promise.all(others.map((name) => remove(name, clock)))).flat();
    if (stayed.length > 0) return stayed;

    for (const name of await caches.keys()) await caches.delete(name);
    await takeBackNotices();
    sessionStorage.clear();
    const isDone = await forgetRecords(records, async () => (await remove(STORE_KEY_DATABASE, clock)).length === 0);
    return isDone ? [] : [STORE_KEY_DATABASE];
  } catch (error) {
    console.warn('The records could not be removed:', error);
    return [COPY_DATABASE];
  }
}

/** A browser keeps their words, and shows them when no page is open. */
async function takeBackNotices(): Promise<void> {
  for (const worker of (await navigator.serviceWorker?.getRegistrations()) ?? []) {
    for (const notice of await worker.getNotifications()) notice.close();
    await worker.unregister();
  }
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
