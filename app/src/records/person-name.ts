import { isFiniteNumber, isRecord } from '../../../lib/check.ts';
import { sanitiseDisplayName } from '../../../lib/room/names.ts';
import { isFull } from '../../../lib/storage/full-disk.ts';
import { readRecord, writeRecord } from './records.ts';
import type { PersonStore } from './stores.ts';

/** What guests at this computer are called in rooms. */
const GUEST = 'quendle.name';
/** The beginning of the record with what an account is called, and since when. */
const ACCOUNT = 'quendle.name-of.';
/** The account with which the guest of that name has signed in. No other account gets the name. */
const TAKEN_BY = 'quendle.name-taken';
/** The account whose name stands in the guest's place, for earlier versions. */
const LENT_BY = 'quendle.name-lent';

/** What tells how a guest is called. */
export const GUEST_NAME = [GUEST, TAKEN_BY, LENT_BY];

type SaidName = {
  /** Null for an account that was here and has said none. */
  readonly name: string | null;
  /** When it was said, in milliseconds. 0 where that is not known. */
  readonly at: number;
  /** The account has been signed out here. A guest who comes then is another person. */
  readonly hasLeft?: true;
};

function readSaid(value: unknown): SaidName | null {
  if (!isRecord(value) || !isFiniteNumber(value.at)) return null;
  const said = { name: sanitiseDisplayName(value.name), at: value.at };
  return value.hasLeft === true ? { ...said, hasLeft: true } : said;
}

const saidBy = (store: PersonStore, account: string) => readRecord(store, ACCOUNT + account, readSaid);

const isFree = (store: PersonStore) => store.get(TAKEN_BY) === null;

/** False when the guest of this device has signed in with another account, or came after this one had signed out. */
export const mayHaveBeenGuest = (store: PersonStore, account: string): boolean =>
  store.get(TAKEN_BY) === account || (isFree(store) && !saidBy(store, account)?.hasLeft);

function guestName(store: PersonStore): string | null {
  const name = sanitiseDisplayName(store.get(GUEST));
  const lender = store.get(LENT_BY);
  // an earlier version may have written another name there since
  return lender !== null && saidBy(store, lender)?.name === name ? null : name;
}

/** What was said here for that account, or for guests when it is null. */
export const saidName = (store: PersonStore, account: string | null): string | null =>
  account === null ? guestName(store) : (saidBy(store, account)?.name ?? null);

/** When the name of that account was said, in milliseconds. 0 where that is not known. */
export const nameSaidAt = (store: PersonStore, account: string): number => saidBy(store, account)?.at ?? 0;

/** What a person who acts here is called in rooms: with that account, or as a guest when it is null. */
export function personName(store: PersonStore, account: string | null): string | null {
  const isNew = account !== null && saidBy(store, account) === null && isFree(store);
  return saidName(store, isNew ? null : account);
}

/** Whether the account is called like the guest who was here before, and has not said that this is its name: it may be another person. */
export const hasGuestsName = (store: PersonStore, account: string): boolean =>
  store.get(TAKEN_BY) === account &&
  nameSaidAt(store, account) === 0 &&
  saidName(store, account) === saidName(store, null);

/** Gives the name as it was kept, or null when nothing of it can be shown. `at` is the time in milliseconds. */
export function savePersonName(store: PersonStore, account: string | null, text: string, at = 0): string | null {
  const name = sanitiseDisplayName(text);
  if (!name) return null;
  if (account !== null) {
    if (store.get(LENT_BY) === account && guestName(store) === null) store.set(GUEST, name);
    writeRecord(store, ACCOUNT + account, { ...saidBy(store, account), name, at });
    return name;
  }
  if (name !== saidName(store, null)) store.remove(TAKEN_BY);
  store.remove(LENT_BY);
  store.set(GUEST, name);
  return name;
}

/** A guest signs in, and is called as before. */
export function takeGuestName(store: PersonStore, account: string): void {
  if (store.get(TAKEN_BY) === account) becomeOnlyGuest(store, account);
  const name = saidBy(store, account) === null ? personName(store, account) : null;
  if (name === null) return;
  savePersonName(store, account, name);
  store.set(TAKEN_BY, account);
}

/**
 * Earlier versions kept the name of the account that is here in the guest's place. A person who signs out to stay unknown would bear it as a
 * guest.
 */
export function parkOlderName(store: PersonStore, account: string): void {
  const name = saidBy(store, account) === null && isFree(store) ? saidName(store, null) : null;
  if (name === null) return;
  savePersonName(store, account, name);
  store.remove(GUEST);
}

/** An account is signed out, or another one signs in. When it comes back, a guest who was here meanwhile is another person. */
export const leaveName = (store: PersonStore, account: string): void =>
  unlessFull(() => {
    parkOlderName(store, account);
    // until the next guest comes; first, since the program may end in between, and the account is here then at the next start
    if (mayHaveBeenGuest(store, account)) store.set(TAKEN_BY, account);
    writeRecord(store, ACCOUNT + account, { name: null, at: 0, ...saidBy(store, account), hasLeft: true });
  });

/** A guest goes into a room while no account is here. They are not the one who has signed in before, and out again. */
export function noteGuest(store: PersonStore): void {
  const account = store.get(TAKEN_BY);
  if (account !== null && saidBy(store, account)?.hasLeft) store.remove(TAKEN_BY);
}

/** No other person has been the guest since the account left, or its records are its own now. */
export const becomeOnlyGuest = (store: PersonStore, account: string): void =>
  unlessFull(() => {
    const said = saidBy(store, account);
    if (said?.hasLeft) writeRecord(store, ACCOUNT + account, { ...said, hasLeft: undefined });
  });

/** A full storage keeps no person from signing in or out. */
function unlessFull(keep: () => void): void {
  try {
    keep();
  } catch (error) {
    if (!isFull(error)) throw error;
    console.warn('How an account is called could not be kept:', error);
  }
}

/**
 * Earlier versions look for everybody's name in the guest's place. Where no guest has said one, the name of the account that is here stands
 * there, too: a person who goes back to such a version keeps it, and another one that they say there comes along when they return.
 */
export function lendName(store: PersonStore, account: string | null): void {
  const lender = store.get(LENT_BY);
  if (account !== null && lender === account) {
    const saidThere = guestName(store);
    if (saidThere !== null) savePersonName(store, account, saidThere);
    return;
  }
  if (lender !== null) {
    if (guestName(store) === null) store.remove(GUEST);
    store.remove(LENT_BY);
  }
  if (account === null || guestName(store) !== null) return;
  const name = saidName(store, account);
  if (name === null) return;
  store.set(LENT_BY, account);
  store.set(GUEST, name);
}
