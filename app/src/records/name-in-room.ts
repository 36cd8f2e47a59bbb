import { guestBefore, guestInChat, keepGuestInChat } from './participant-key.ts';
import { nameSaidAt, personName, saidName, savePersonName } from './person-name.ts';
import type { PersonStore } from './stores.ts';

/**
 * As whom a person is in a room from this device, and what they are called there. An account, a guest, and the person of another device that has
 * paired this one have a name each: by two names that change at once, members could tell that they are one person.
 */

export type InRoom = { readonly roomId: string; readonly participant: string };

/** Whether the person is there by name alone: not with an account, and not for the person of another device. */
export const isGuestIn = (store: PersonStore, { roomId, participant }: InRoom): boolean =>
  guestBefore(store, roomId, '') === participant;

/** `account` is the one with which the person acts here, or null. */
export function nameInRoom(store: PersonStore, account: string | null, room: InRoom): string | null {
  if (!isGuestIn(store, room))
    return room.participant === account ? personName(store, account) : saidName(store, room.participant);
  const inChat = guestInChat(store, room.roomId);
  return inChat ? inChat.name : saidName(store, null);
}

/**
 * When the person said that name, in milliseconds. One that was only found here is as old as can be, so that it gives way to what they have
 * said on another device. Undefined for guests, who have no other device.
 */
export const nameInRoomSince = (store: PersonStore, room: InRoom): number | undefined =>
  isGuestIn(store, room) ? undefined : Math.max(1, nameSaidAt(store, room.participant));

/** `at` is the time in milliseconds. */
export function renameInRoom(store: PersonStore, room: InRoom, name: string, at: number): void {
  const { roomId, participant } = room;
  if (!isGuestIn(store, room)) savePersonName(store, participant, name, at);
  else if (guestInChat(store, roomId)) keepGuestInChat(store, roomId, { roomId, name });
  else savePersonName(store, null, name);
}

/** Whether the person is called in the room as they say in the settings. */
export const bearsOwnName = (store: PersonStore, account: string | null, room: InRoom): boolean =>
  account === null ? isGuestIn(store, room) && guestInChat(store, room.roomId) === null : room.participant === account;
