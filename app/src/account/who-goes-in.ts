import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { type Clock, nowSeconds } from '../../../lib/flow/clock.ts';
import type { EventSigner, NostrEvent } from '../../../lib/nostr/event.ts';
import { isClosedTo, type RoomPolicy } from '../../../lib/room/access/room-policy.ts';
import { credentialExpiry, verifyDeviceCredential } from '../../../lib/room/credentials/device-credential.ts';
import { localIdentity } from '../../../lib/room/credentials/local-identity.ts';
import { isPairedDevice, ownCredential, pairedCredential } from '../records/device-records.ts';
import { guestBefore, guestInChat, keptParticipantKey, participantKey } from '../records/participant-key.ts';
import { noteGuest } from '../records/person-name.ts';
import { unlessSealed } from '../records/records.ts';
import { loadSavedRoom } from '../records/saved-room.ts';
import type { PersonStore } from '../records/stores.ts';
import type { AccountContext } from './account-context.ts';

export type IdentityNeeds = { readonly account: AccountContext; readonly store: PersonStore; readonly clock: Clock };

/** A pass that runs out sooner is of no use: its holder would be out again in the middle of a sentence. */
const USEFUL_PASS_SECONDS = 600;

/**
 * Signs with the person's account whenever it is connected. A room can be entered before that, with the pass that this device
 * has from the last time.
 */
export const accountSigner = (account: AccountContext, pubkey: string): EventSigner => ({
  pubkey,
  async signEvent(event, signal) {
    const connected = account.current;
    if (connected?.pubkey !== pubkey) throw new Error('Your Nostr account is not connected.');
    return connected.signer.signEvent(event, signal);
  },
});

/** Whether this device may go into the room as that person without asking their signer. */
export function hasPass(store: PersonStore, roomId: string, pubkey: string, clock: Clock): boolean {
  const now = nowSeconds(clock);
  const pass = ownCredential(store, roomId, now);
  if (!pass || credentialExpiry(pass) - now < USEFUL_PASS_SECONDS) return false;
  const found = verifyDeviceCredential(pass, { roomId, now });
  return found.ok && found.participant === pubkey;
}

export type RoomAtDoor = { readonly roomId: string; readonly policy: RoomPolicy | null };

/** Whether a private chat is with the guest who the person was before they signed in. It lets in no other key of theirs. */
function isForGuestAlone({ account, store }: IdentityNeeds, { roomId, policy }: RoomAtDoor): boolean {
  const { remembered } = account;
  if (!remembered || !isClosedTo(policy, [remembered.pubkey])) return false;
  const isTheirs = wasGuest(store, roomId, remembered.pubkey) || guestInChat(store, roomId) !== null;
  return isTheirs && !isClosedTo(policy, [guestBefore(store, roomId, remembered.pubkey) ?? undefined]);
}

/** A person's signer, or the pass that their other device gave to this one. */
export type GoesIn =
  | { readonly identity: EventSigner; readonly credential?: undefined }
  | { readonly credential: NostrEvent; readonly identity?: undefined };

/**
 * Null when a remembered account has to be connected first, or when this device was in the room for a person whose key is on
 * another one.
 */
export function whoGoesIn(needs: IdentityNeeds, room: RoomAtDoor, byNameAlone: boolean): GoesIn | null {
  const { roomId } = room;
  const { account, store, clock } = needs;
  const { remembered } = account;
  const paired = byNameAlone ? null : pairedPass(needs, roomId);
  if (paired) return { credential: paired };
  if (!remembered && !byNameAlone && isPairedDevice(store, roomId)) return null;
  if (!remembered) noteGuest(store);
  if (!remembered || byNameAlone || isForGuestAlone(needs, room)) {
    return { identity: localIdentity(participantKey(store, roomId, nowSeconds(clock))) };
  }
  return account.current || hasPass(store, roomId, remembered.pubkey, clock)
    ? { identity: accountSigner(account, remembered.pubkey) }
    : null;
}

/** The key with which the person goes into rooms, unless another device speaks for them. */
export const goesInAs = ({ account, store, clock }: IdentityNeeds): string =>
  account.remembered?.pubkey ?? publicKeyOf(participantKey(store, null, nowSeconds(clock)));

/** Who asks to be let into a room. Null instead of a signer: it stays away, and nothing proves who they are. */
export type WhoAsks = { readonly participant: string; readonly identity: EventSigner | null };

/** Waits for the signer of the acting account, and of no other, as long as `reconnect` does. */
export async function whoAsks(
  { account, store, clock }: IdentityNeeds,
  reconnect: () => Promise<unknown>,
): Promise<WhoAsks> {
  const { remembered } = account;
  if (!remembered) {
    const identity = localIdentity(participantKey(store, null, nowSeconds(clock)));
    return { participant: identity.pubkey, identity };
  }
  const participant = remembered.pubkey;
  const isConnected = () => account.current?.pubkey === participant;
  if (!isConnected()) await reconnect();
  return { participant, identity: isConnected() ? accountSigner(account, participant) : null };
}

function pairedPass({ store, clock }: Pick<IdentityNeeds, 'store' | 'clock'>, roomId: string): NostrEvent | null {
  const now = nowSeconds(clock);
  const pass = pairedCredential(store, roomId, now);
  return pass && verifyDeviceCredential(pass, { roomId, now }).ok ? pass : null;
}

/** Whether the person's other device has to add this one to the room anew. A pass that cannot be opened is no such case. */
export const hasPairingRunOut = (needs: Pick<IdentityNeeds, 'store' | 'clock'>, roomId: string): boolean =>
  unlessSealed(() => isPairedDevice(needs.store, roomId) && pairedPass(needs, roomId) === null, false);

/** Whether they were in the room last by name alone, before they signed in. */
export function wasGuest(store: PersonStore, roomId: string, pubkey: string): boolean {
  const guest = guestBefore(store, roomId, pubkey);
  return guest !== null && loadSavedRoom(store, roomId)?.joinedAs === guest;
}

/** Signs for the person who is in the room on this device. Null when their key is on another one. */
export function signerOf({ account, store }: IdentityNeeds, roomId: string, participant: string): EventSigner | null {
  if (account.remembered?.pubkey === participant) return accountSigner(account, participant);
  const visitor = keptParticipantKey(store, roomId);
  return visitor && publicKeyOf(visitor) === participant ? localIdentity(visitor) : null;
}

/**
 * How a person goes back into a room as the one who they were there, or as the only one who may. Null when that takes a choice or a
 * signer.
 */
export function wayBackIn(
  needs: IdentityNeeds,
  room: RoomAtDoor,
  joinedAs: string | undefined,
): { byNameAlone: boolean } | null {
  const { account, store, clock } = needs;
  const { roomId } = room;
  if (isForGuestAlone(needs, room)) return { byNameAlone: true };
  if (joinedAs === undefined) return null;
  if (pairedPass(needs, roomId)?.pubkey === joinedAs) return { byNameAlone: false };
  if (account.remembered?.pubkey === joinedAs) {
    return account.current || hasPass(store, roomId, joinedAs, clock) ? { byNameAlone: false } : null;
  }
  const visitor = keptParticipantKey(store, roomId);
  const wasVisitor = visitor !== null && publicKeyOf(visitor) === joinedAs;
  return wasVisitor && !account.current ? { byNameAlone: true } : null;
}
