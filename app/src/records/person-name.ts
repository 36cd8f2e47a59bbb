import { isFiniteNumber, isRecord } from '../../../lib/check.ts';
import { sanitiseDisplayName } from '../../../lib/room/names.ts';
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
};

const readSaid = (value: unknown): SaidName | null =>
  isRecord(value) && isFiniteNumber(value.at) ? { name: sanitiseDisplayName(value.name), at: value.at } : null;

const saidBy = (store: PersonStore, account: string) => readRecord(store, ACCOUNT + account, readSaid);

const isFree = (store: PersonStore) => store.get(TAKEN_BY) === null;

/** False when the guest of this device has signed in with another account. */
export const mayHaveBeenGuest = (store: PersonStore, account: string): boolean =>
  isFree(store) || store.get(TAKEN_BY) === account;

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
  store.get(TAKEN_BY) === account && nameSaidAt(store, account) === 0;

/** Gives the name as it was kept, or null when nothing of it can be shown. `at` is the time in milliseconds. */
export function savePersonName(store: PersonStore, account: string | null, text: string, at = 0): string | null {
  const name = sanitiseDisplayName(text);
  if (!name) return null;
  if (account !== null) {
    if (store.get(LENT_BY) === account && guestName(store) === null) store.set(GUEST, name);
    writeRecord(store, ACCOUNT + account, { name, at });
    return name;
  }
  if (name !== saidName(store, null)) store.remove(TAKEN_BY);
  store.remove(LENT_BY);
  store.set(GUEST, name);
  return name;
}

/** A guest signs in, and is called as before. */
export function takeGuestName(store: PersonStore, account: string): void {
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

/** An account is signed out. When it comes back, a guest who was here meanwhile is another person. */
export function leaveName(store: PersonStore, account: string): void {
  parkOlderName(store, account);
  if (saidBy(store, account) === null) writeRecord(store, ACCOUNT + account, { name: null, at: 0 });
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
