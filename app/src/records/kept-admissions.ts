import { isFiniteNumber, isHexKey, isPositiveInteger, isRecord } from '../../../lib/check.ts';
import { fromHex, toHex } from '../../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { readDelegationChain } from '../../../lib/room/invitations/delegation.ts';
import type { DelegatedAdmission } from '../../../lib/room/invitations/grant.ts';
import { type RoomInvitation, roomInvitation } from '../../../lib/room/invitations/invitation.ts';
import { deriveInvitationId } from '../../../lib/room/invitations/invitation-keys.ts';
import { deriveRoom, isEpoch } from '../../../lib/room/room-keys.ts';
import { readAllRecords, readOrRemove, readRecord, unlessSealed, writeRecord } from './records.ts';
import type { PersonStore } from './stores.ts';

/** The way into a room to which an invitation led, so that the room opens again without asking a member. */
export type KeptAdmission = {
  readonly roomSecret: Uint8Array;
  readonly ends?: Seconds | undefined;
  readonly destruct?: true | undefined;
  /** The right of a guest to answer others who ask, when a member has let them in. A group link gives none. */
  readonly delegate?: DelegatedAdmission['delegate'] | undefined;
  /** The epoch in which the guest was let in. */
  readonly reached?: number | undefined;
};

/** The keys of the device that made an invitation: with them the link is served, renewed and ended. */
export type InvitationOwner = KeptAdmission & { readonly inviterSk: Uint8Array };

/** An invitation with the key that signs for it, by which it can be ended. */
export type KeyedLink = { readonly invitation: RoomInvitation; readonly inviterSk: Uint8Array };

export type OwnInvitation = InvitationOwner & KeyedLink;

const ADMISSION = 'quendle.admission-kept.v1.';
const IN_WINDOW = 'quendle.admission.v1.';
const OWNER = 'quendle.invitation-owner.v1.';
/** How long a guest whom a member has let in may come back: half a day. */
const ADMISSION_SECONDS = 12 * 60 * 60;

/** Keeps the way in for half a day, or for good when a group link led there. Only for rooms that this device keeps. */
export const keepAdmission = (
  store: PersonStore,
  invitation: RoomInvitation,
  admission: KeptAdmission,
  now: number,
): void => write(store, ADMISSION, invitation, { ...admissionFields(admission), createdAt: now });

/** Keeps the way in for as long as the window is open. */
export const keepAdmissionInWindow = (store: PersonStore, invitation: RoomInvitation, admission: KeptAdmission): void =>
  write(store, IN_WINDOW, invitation, admissionFields(admission));

/**
 * The way in that is kept. After half a day the secret alone is left: it lets no guest in, and what was said here can still be
 * read.
 */
export function keptAdmission(store: PersonStore, invitation: RoomInvitation, now: number): KeptAdmission | null {
  const read = (prefix: string, reader: (value: unknown) => KeptAdmission | null) => {
    const names = namesOf(store, prefix, invitation);
    return names.map((name) => readOrRemove(store, name, reader)).find((admission) => admission !== null) ?? null;
  };
  return (
    read(IN_WINDOW, readKeptAdmission) ??
    read(ADMISSION, (value) => {
      const admission = readKeptAdmission(value);
      return admission?.delegate && hasRunOut(value, now) ? { roomSecret: admission.roomSecret } : admission;
    })
  );
}

type Fields = ReturnType<typeof admissionFields> & { readonly createdAt?: number };

/**
 * Writes the record of an invitation. A person who holds a link can write another with its bearer, and lead people elsewhere by
 * it. The record of a second inviter has a longer name, so that neither replaces the other.
 */
function write(store: PersonStore, prefix: string, invitation: RoomInvitation, fields: Fields): void {
  const { inviter } = invitation;
  const name = prefix + deriveInvitationId(invitation);
  const longer = `${name}.${inviter}`;
  const there = unlessSealed(() => readRecord(store, name, readAdmission), null);
  const isOthers = there !== null && toHex(there.roomSecret) !== fields.roomSecret;
  writeRecord(store, isOthers || store.get(longer) !== null ? longer : name, { ...fields, inviter });
}

/** The names under which the record may lie, the longer one first: earlier versions did not write down who had invited. */
function namesOf(store: PersonStore, prefix: string, invitation: RoomInvitation): readonly string[] {
  const name = prefix + deriveInvitationId(invitation);
  const inviter = readRecord(store, name, (value) =>
    isRecord(value) && isHexKey(value.inviter) ? value.inviter : null,
  );
  const isOthers = inviter !== null && inviter !== invitation.inviter;
  return [`${name}.${invitation.inviter}`, ...(isOthers ? [] : [name])];
}

/**
 * Keeps only the secret of a room that is over. No guest is let in there any more, so the right to do so goes, and the secret
 * stays for longer than half a day.
 */
export function keepSecretOfEnded(store: PersonStore, invitation: RoomInvitation, now: number): void {
  const admission = invitationOwner(store, invitation) ?? keptAdmission(store, invitation, now);
  if (!admission) return;
  const { roomSecret, ends, destruct } = admission;
  keepAdmission(store, invitation, { roomSecret, ends, destruct }, now);
}

export function dropKeptAdmission(store: PersonStore, invitation: RoomInvitation): void {
  for (const name of namesOf(store, ADMISSION, invitation)) if (store.get(name) !== null) store.remove(name);
}

/** Takes the right to let others in from guests who came by this link, because it was retired. They may come back themselves. */
export function endLettingIn(store: PersonStore, invitation: RoomInvitation): void {
  for (const name of [IN_WINDOW, ADMISSION].flatMap((prefix) => namesOf(store, prefix, invitation))) {
    const record = readRecord(store, name, (value) => (isRecord(value) ? value : null));
    if (record?.delegation) writeRecord(store, name, { ...record, delegation: [] });
  }
}

/** Keeps the keys of an invitation until the room is forgotten: often they are all that the room's maker has of it. */
export function writeInvitationOwner(
  store: PersonStore,
  invitation: RoomInvitation,
  { roomSecret, inviterSk, ends, destruct }: InvitationOwner,
  now: number,
): void {
  const { bearer, inviter, persistent, authority } = invitation;
  const secrets = { roomSecret: toHex(roomSecret), inviterSk: toHex(inviterSk), createdAt: now };
  const link = { bearer: toHex(bearer), inviter, authority };
  const record = { ...secrets, ...link, ...(persistent && { persistent, ends, destruct }) };
  writeRecord(store, OWNER + deriveInvitationId(invitation), record);
}

export function invitationOwner(store: PersonStore, invitation: RoomInvitation): InvitationOwner | null {
  const owner = readOrRemove(store, OWNER + deriveInvitationId(invitation), readInvitationOwner);
  // a person who holds a link can write another with its bearer: that one is not this device's, and must not cost it the record
  const isMeant = owner?.persistent === invitation.persistent && isKeyOf(owner.inviterSk, invitation.inviter);
  return isMeant ? owner.kept : null;
}

function readInvitationOwner(value: unknown) {
  const admission = readAdmission(value);
  if (!admission || !isRecord(value) || !isHexKey(value.inviterSk)) return null;
  const inviterSk = fromHex(value.inviterSk);
  return { persistent: value.persistent === true, inviterSk, kept: { ...admission, inviterSk } };
}

export const dropInvitationOwner = (store: PersonStore, invitation: RoomInvitation): void =>
  store.remove(OWNER + deriveInvitationId(invitation));

/** The id of the invitation that this device made, if this is the name of such a record. */
export const idOfOwnInvitation = (name: string): string | null =>
  name.startsWith(OWNER) ? name.slice(OWNER.length) : null;

/** The invitations that were made here to rooms of this authority, without those of earlier versions, which kept no bearer. */
export const ownInvitations = (store: PersonStore, authority: string): readonly OwnInvitation[] =>
  readAllRecords(store, OWNER, (value) => readOwnInvitation(value, authority)).flatMap(({ value }) => value ?? []);

function readOwnInvitation(value: unknown, authority: string): OwnInvitation | null {
  if (!isRecord(value) || !isHexKey(value.bearer) || !isHexKey(value.inviter) || !isHexKey(value.inviterSk))
    return null;
  const { bearer, inviter, persistent } = value;
  const other = isHexKey(value.authority) ? value.authority : undefined;
  // most invitations belong to other rooms, and are quickly told from this one's
  if ((other ?? inviter) !== authority) return null;
  const admission = readAdmission(value);
  const invitation = roomInvitation(fromHex(bearer), inviter, persistent === true);
  const inviterSk = fromHex(value.inviterSk);
  if (!admission || !isKeyOf(inviterSk, inviter)) return null;
  return {
    ...admission,
    inviterSk,
    invitation: other === undefined ? invitation : { ...invitation, authority: other },
  };
}

/** The names of what invitations left on this device, by the room to which they lead. */
export function invitationRecords(store: PersonStore): ReadonlyMap<string, readonly string[]> {
  const names = new Map<string, string[]>();
  for (const prefix of [ADMISSION, IN_WINDOW, OWNER]) {
    for (const { id, value } of readAllRecords(store, prefix, readAdmission)) {
      if (!value) continue;
      const { roomId } = deriveRoom(value.roomSecret);
      names.set(roomId, [...(names.get(roomId) ?? []), prefix + id]);
    }
  }
  return names;
}

export function forgetRoomInvitations(store: PersonStore, roomId: string): void {
  for (const name of invitationRecords(store).get(roomId) ?? []) store.remove(name);
}

function admissionFields({ roomSecret, ends, destruct, delegate, reached = 0 }: KeptAdmission) {
  const secret = { roomSecret: toHex(roomSecret) };
  return delegate
    ? { ...secret, delegateSk: toHex(delegate.delegateSk), delegation: delegate.chain, epoch: reached }
    : { ...secret, persistent: true, epoch: 0, ends, destruct };
}

function readKeptAdmission(value: unknown): KeptAdmission | null {
  const admission = readAdmission(value);
  if (!admission || !isRecord(value)) return null;
  const { persistent, epoch, delegateSk, delegation } = value;
  if (persistent === true) return epoch === 0 ? admission : null;
  const chain = readDelegationChain(delegation);
  if (!isHexKey(delegateSk) || !chain || !isEpoch(epoch)) return null;
  return { roomSecret: admission.roomSecret, delegate: { delegateSk: fromHex(delegateSk), chain }, reached: epoch };
}

const hasRunOut = (value: unknown, now: number): boolean =>
  !isRecord(value) || !isFiniteNumber(value.createdAt) || value.createdAt + ADMISSION_SECONDS <= now;

function readAdmission(value: unknown): KeptAdmission | null {
  if (!isRecord(value) || !isHexKey(value.roomSecret)) return null;
  return {
    roomSecret: fromHex(value.roomSecret),
    ends: isPositiveInteger(value.ends) ? value.ends : undefined,
    destruct: value.destruct === true || undefined,
  };
}

/** Whether the public key belongs to the secret one. False also for bytes that are no secret key. */
export function isKeyOf(secretKey: Uint8Array, pubkey: string): boolean {
  try {
    return publicKeyOf(secretKey) === pubkey;
  } catch {
    return false;
  }
}
