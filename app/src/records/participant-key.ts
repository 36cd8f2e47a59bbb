import { isHexKey, isRecord } from '../../../lib/check.ts';
import { fromHex, toHex } from '../../../lib/crypto/bytes.ts';
import { newSecretKey, publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { sanitiseDisplayName } from '../../../lib/room/names.ts';
import { mayHaveBeenGuest } from './person-name.ts';
import { readRecord, unlessSealed, writeRecord } from './records.ts';
import type { PersonStore } from './stores.ts';

/**
 * The record with the key of a person who goes into rooms by name alone. Each persona has their own: one key in the rooms of two
 * would tell all members that they are the same person.
 */
const KEY = 'quendle.participant.v1';
/**
 * The beginning of the records of rooms in which the person was with another key before. They come back there as who they were.
 */
const IN_ROOM = 'quendle.room-participant.v1.';

/** The key of a person who goes into the room by name alone, or null before the first time. */
export const keptParticipantKey = (store: PersonStore, roomId: string | null): Uint8Array | null =>
  (roomId === null ? null : readRecord(store, IN_ROOM + roomId, readKey)) ?? readRecord(store, KEY, readKey);

/** The key of a person who goes into the room by name alone, made at the first use. `now` is in whole seconds. */
export function participantKey(store: PersonStore, roomId: string | null, now: Seconds): Uint8Array {
  const kept = keptParticipantKey(store, roomId);
  if (kept) return kept;
  const made = newSecretKey();
  writeRecord(store, KEY, { sk: toHex(made), at: now });
  return made;
}

/**
 * The public keys of visitors, since working one out takes long, and every room of the list asks. The record `KEY` is never
 * replaced.
 */
const visitors = new WeakMap<PersonStore, string>();

/** The public key of a person who goes in by name alone. Null before the first time, and when the key cannot be opened. */
export function keptVisitor(store: PersonStore): string | null {
  const known = visitors.get(store);
  if (known) return known;
  const key = unlessSealed(() => readRecord(store, KEY, readKey), null);
  if (key) visitors.set(store, publicKeyOf(key));
  return visitors.get(store) ?? null;
}

/**
 * The public key with which this device went into the room by name alone, when the person is there with another one now. To other
 * members those are two people, on this device they are one. With an empty `participant`, it is the guest’s key in any case.
 */
export function guestBefore(store: PersonStore, roomId: string, participant: string): string | null {
  if (participant !== '' && !mayHaveBeenGuest(store, participant)) return null;
  const inRoom = unlessSealed(() => readRecord(store, IN_ROOM + roomId, readKey), null);
  const guest = inRoom ? publicKeyOf(inRoom) : keptVisitor(store);
  return guest === participant ? null : guest;
}

/** Lets a person who was in the room with the key in the records `from` stay the same one there with the records `to`. */
export function keepVisitorInRoom(from: PersonStore, to: PersonStore, roomId: string): void {
  const key = from.get(KEY);
  if (key !== null && to.get(IN_ROOM + roomId) === null) to.set(IN_ROOM + roomId, key);
}

/**
 * Lets the person go into a private chat as the guest who they were in the room, and under the same name. Others could tell by another
 * one that the guest has signed in since.
 */
export function keepGuestInChat(
  store: PersonStore,
  roomId: string,
  chat: { roomId: string; name: string | null },
): void {
  const key = keptParticipantKey(store, roomId);
  if (key) writeRecord(store, IN_ROOM + chat.roomId, { sk: toHex(key), name: chat.name });
}

/**
 * The guest to whom a member has offered this private chat. Null for all other rooms: a person with an account enters them under
 * no other key, or a sender could find out by a link to a chat with a certain guest who that was.
 */
export const guestInChat = (store: PersonStore, roomId: string): GuestInChat | null =>
  unlessSealed(() => readRecord(store, IN_ROOM + roomId, readGuest), null);

type GuestInChat = { readonly participant: string; readonly name: string | null };

function readGuest(value: unknown): GuestInChat | null {
  const sk = readKey(value);
  if (!sk || !isRecord(value) || !('name' in value)) return null;
  return { participant: publicKeyOf(sk), name: sanitiseDisplayName(value.name) };
}

const readKey = (value: unknown): Uint8Array | null =>
  isRecord(value) && isHexKey(value.sk) ? fromHex(value.sk) : null;
