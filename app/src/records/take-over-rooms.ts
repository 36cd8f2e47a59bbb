import { isFull } from '../../../lib/storage/full-disk.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { CALL_RELAY_PAIRING, findWirrelPairing } from './call-relay-pairing.ts';
import { otherDeviceAccounts, passHolder } from './device-records.ts';
import { copyMissing, divideRecords, markDivided } from './divide-records.ts';
import { joinRecords } from './join-records.ts';
import { invitationRecords } from './kept-admissions.ts';
import { keepVisitorInRoom, keptVisitor } from './participant-key.ts';
import { becomeOnlyGuest, GUEST_NAME, mayHaveBeenGuest, takeGuestName } from './person-name.ts';
import { unlessSealed } from './records.ts';
import { roomLast } from './room-records.ts';
import { listRoomRecords, recordOfRoom, roomHolders, type SavedRoom } from './saved-room.ts';
import { clearRoomJoin } from './saved-rooms.ts';
import { createDeviceStore, createPersonStore, createSharedStore, type PersonStore } from './stores.ts';
import { keysIn, rowOf } from './table.ts';

/**
 * Opens an account's own records. Whatever the account left among the shared ones comes along first: each record moves in one
 * step, so a program that ends in the middle goes on at the next start.
 */
export function openAccountRecords(storage: KeyValueStore, pubkey: string): PersonStore {
  const [shared, own] = [createSharedStore(storage), createPersonStore(storage, pubkey)];
  try {
    divideRecords(storage);
    const names = shared.keys();
    giveToOthers(storage, names, pubkey);
    for (const name of recordsOf(shared, names, pubkey)) move(shared, own, name);
    for (const { account, name } of leftByOtherWindows(storage, names)) {
      move(shared, createPersonStore(storage, account), name);
    }
    becomeOnlyGuest(own, pubkey);
  } catch (error) {
    if (!isFull(error)) throw error;
    console.warn('A persona’s records could not all be moved yet:', error);
  }
  return own;
}

/**
 * Prepares the records of the account that is here, before each persona gets their own. The account keeps its name and, in its
 * list, the rooms that no account has joined. The keys and unsent messages in those are the visitor's, and stay where they are.
 */
export function prepareOwnRecords(storage: KeyValueStore, pubkey: string | null): void {
  const shared = createSharedStore(storage);
  if (pubkey !== null) {
    takeGuestName(shared, pubkey);
    copyRoomList(shared, createPersonStore(storage, pubkey), mayHaveBeenGuest(shared, pubkey));
  }
  // no earlier version has kept anything for several personas here
  markDivided(createDeviceStore(storage));
}

/** `wasGuest`: the account may be the visitor. Else it gets neither their name nor their key. */
function copyRoomList(shared: PersonStore, own: PersonStore, wasGuest: boolean): void {
  const invitations = invitationRecords(shared);
  const visitor = keptVisitor(shared);
  if (wasGuest) for (const name of GUEST_NAME) copyMissing(shared, own, name);
  for (const { roomId, joinedAs } of listRoomRecords(shared)) {
    if (joinedAs !== undefined && joinedAs !== visitor) continue;
    for (const name of [recordOfRoom(roomId), ...(invitations.get(roomId) ?? [])]) copyMissing(shared, own, name);
    if (joinedAs !== undefined && wasGuest) keepVisitorInRoom(shared, own, roomId);
    unlessSealed(() => clearRoomJoin(own, roomId), false);
  }
}

/** Other accounts have been in the account's rooms on this device, too. Each finds there what it has begun, and goes on. */
function giveToOthers(storage: KeyValueStore, names: readonly string[], pubkey: string): void {
  const shared = createSharedStore(storage);
  for (const room of listRoomRecords(shared).filter((each) => isOf(shared, each, pubkey))) {
    for (const account of unlessSealed(() => otherDeviceAccounts(shared, room.roomId), [])) {
      if (account === keptVisitor(shared)) continue;
      const own = createPersonStore(storage, account);
      const invitations = invitationRecords(shared).get(room.roomId) ?? [];
      for (const name of [...namesIn(room.roomId, names, account), ...invitations]) copyMissing(shared, own, name);
    }
  }
}

/** The records of a room that name no other person than this account. */
const namesIn = (roomId: string, names: readonly string[], account: string): readonly string[] =>
  names.filter((name) => name.includes(roomId) && keysIn(name).every((key) => key === roomId || key === account));

/** The account's records among the shared ones. */
function recordsOf(shared: PersonStore, names: readonly string[], pubkey: string): readonly string[] {
  const rooms = listRoomRecords(shared).filter((room) => isOf(shared, room, pubkey));
  const invitations = rooms.length > 0 ? invitationRecords(shared) : new Map<string, readonly string[]>();
  const ofRooms = rooms.flatMap(({ roomId }) =>
    roomLast(roomId, [...namesIn(roomId, names, pubkey), ...(invitations.get(roomId) ?? [])]),
  );
  /** Records with the account's key in their name, but for photos that other people have set for it. */
  const isTheirs = (name: string) =>
    name.includes(pubkey) && !(name.startsWith('quendle.participant-photo.') && keysIn(name)[0] !== pubkey);
  const paired = findWirrelPairing(shared, pubkey) ? [CALL_RELAY_PAIRING] : [];
  return [...ofRooms, ...names.filter(isTheirs), ...paired];
}

/**
 * The records that other windows left among the shared ones. They may have gone on with a room when it moved to one account's
 * list. Where several accounts have the room, it is unknown whose a record is.
 */
function leftByOtherWindows(
  storage: KeyValueStore,
  names: readonly string[],
): readonly { readonly account: string; readonly name: string }[] {
  const listed = new Set(names);
  const left = names.flatMap((name) => {
    const [roomId, ...people] = rowOf(name)?.room ? keysIn(name) : [];
    return roomId === undefined || people.length > 0 || listed.has(recordOfRoom(roomId)) ? [] : [{ name, roomId }];
  });
  if (left.length === 0) return [];
  const holders = roomHolders(storage);
  return left.flatMap(({ name, roomId }) => {
    const [account, ...others] = holders.get(roomId) ?? [];
    return account && others.length === 0 ? [{ account, name }] : [];
  });
}

/** Whether the room is the account's. The holder of a pass for it tells best: another person may have joined the room again. */
const isOf = (shared: PersonStore, { roomId, joinedAs }: SavedRoom, pubkey: string): boolean =>
  (joinedAs === undefined || joinedAs === pubkey) &&
  unlessSealed(() => (passHolder(shared, roomId) ?? joinedAs) === pubkey, false);

const move = (from: PersonStore, to: PersonStore, name: string): void =>
  unlessSealed(() => {
    const text = from.get(name);
    if (text === null) return;
    const there = to.get(name);
    to.set(name, there === null ? text : joinRecords(there, text));
    from.remove(name);
  }, undefined);
