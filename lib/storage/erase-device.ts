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
import { removeSpareDatabase } from './spare-database.ts';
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

/**
 * Marks this browser for erasing. When the program ends before that is done, the next start continues. `setMark` writes the
 * mark.
 */
export async function beginForgetting(clock: Clock, setMark: () => void): Promise<void> {
  try {
    await markForgetting(keptRecords(clock), setMark);
  } catch (error) {
    // on a full disk, the erasing itself makes room
    console.warn('That this browser is to forget is not on the disk yet:', error);
    setMark();
  }
}

/** A database is only removed once the last window that has it open closes it. */
const LONGEST_WAIT_MS = 8000;

/**
 * Erases what this browser keeps. Call it while no page is open. Returns the databases that could not be removed: then most
 * records remain as well, and it may be called again.
 */
export async function eraseDevice(clock: Clock): Promise<readonly string[]> {
  const records = keptRecords(clock);
  try {
    if (await isForgottenAlready(records)) {
      localStorage.clear();
      return [];
    }
    const names = (await indexedDB.databases()).flatMap(({ name }) => name ?? []);
    // removed last: without the key, the records that remain could not be read, nor recognised as incomplete
    const others = names.filter((name) => name !== STORE_KEY_DATABASE && name !== COPY_DATABASE);
    const stayed = (await Promise.all(others.map((name) => remove(name, clock)))).flat();
    if (stayed.length > 0) return stayed;

    // engines do not list it with the others, and a disk without a free byte does not remove it before them
    await removeSpareDatabase();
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

/** Removes shown notices, because a browser keeps their texts and shows them when no page is open. */
async function takeBackNotices(): Promise<void> {
  for (const worker of (await navigator.serviceWorker?.getRegistrations()) ?? []) {
    for (const notice of await worker.getNotifications()) notice.close();
    await worker.unregister();
  }
}

/** Returns the name if the database could not be removed. */
async function remove(name: string, clock: Clock): Promise<readonly string[]> {
  try {
    const isGone = await Promise.race([deleteDB(name).then(() => true), pause(clock, LONGEST_WAIT_MS)]);
    return isGone ? [] : [name];
  } catch (error) {
    console.warn('A database could not be removed:', error);
    return [name];
  }
}
