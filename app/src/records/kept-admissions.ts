import { isFiniteNumber, isHexKey, isPositiveInteger, isRecord } from '../../../lib/check.ts';
import { fromHex, toHex } from '../../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import type { RoomInvitation } from '../../../lib/room/invitations/invitation.ts';
import { deriveInvitationId } from '../../../lib/room/invitations/invitation-keys.ts';
import { deriveRoom } from '../../../lib/room/room-keys.ts';
import { readAllRecords, readOrRemove, writeRecord } from './records.ts';
import type { PersonStore } from './stores.ts';

/** What a group link led to, so that the room opens again without asking any relay. */
export type KeptAdmission = {
  readonly roomSecret: Uint8Array;
  /** Whole seconds. */
  readonly ends?: number | undefined;
  readonly destruct?: true | undefined;
};

/** What the device that made an invitation keeps: with it the link is served, renewed and ended. */
export type InvitationOwner = KeptAdmission & { readonly inviterSk: Uint8Array };

const ADMISSION = 'quendle.admission-kept.v1.';
const OWNER = 'quendle.invitation-owner.v1.';
/** An invitation for one person is of use for half a day. */
const SINGLE_INVITATION_SECONDS = 12 * 60 * 60;

/** Only for rooms that this device keeps. */
export function keepAdmission(store: PersonStore, invitationId: string, admission: KeptAdmission, now: number): void {
  const { roomSecret, ends, destruct } = admission;
  const record = { roomSecret: toHex(roomSecret), persistent: true, epoch: 0, ends, destruct, createdAt: now };
  writeRecord(store, ADMISSION + invitationId, record);
}

export const keptAdmission = (store: PersonStore, invitationId: string): KeptAdmission | null =>
  readOrRemove(store, ADMISSION + invitationId, (value) =>
    isRecord(value) && value.persistent === true && value.epoch === 0 ? readAdmission(value) : null,
  );

export const dropKeptAdmission = (store: PersonStore, invitationId: string): void =>
  store.remove(ADMISSION + invitationId);

export function writeInvitationOwner(
  store: PersonStore,
  invitation: RoomInvitation,
  { roomSecret, inviterSk, ends, destruct }: InvitationOwner,
  now: number,
): void {
  const secrets = { roomSecret: toHex(roomSecret), inviterSk: toHex(inviterSk), createdAt: now };
  const record = invitation.persistent ? { ...secrets, persistent: true, ends, destruct } : secrets;
  writeRecord(store, OWNER + deriveInvitationId(invitation), record);
}

export const invitationOwner = (store: PersonStore, invitation: RoomInvitation, now: number): InvitationOwner | null =>
  readOrRemove(store, OWNER + deriveInvitationId(invitation), (value) => {
    if (!isRecord(value) || !isFiniteNumber(value.createdAt) || !isHexKey(value.inviterSk)) return null;
    if ((value.persistent === true) !== invitation.persistent) return null;
    if (!invitation.persistent && value.createdAt + SINGLE_INVITATION_SECONDS <= now) return null;
    const admission = readAdmission(value);
    const inviterSk = fromHex(value.inviterSk);
    return admission && isKeyOf(inviterSk, invitation.inviter) ? { ...admission, inviterSk } : null;
  });

/** The names of what invitations left on this device, by the room to which they lead. */
export function invitationRecords(store: PersonStore): ReadonlyMap<string, readonly string[]> {
  const names = new Map<string, string[]>();
  for (const prefix of [ADMISSION, OWNER]) {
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

function readAdmission(value: unknown): KeptAdmission | null {
  if (!isRecord(value) || !isHexKey(value.roomSecret)) return null;
  return {
    roomSecret: fromHex(value.roomSecret),
    ends: isPositiveInteger(value.ends) ? value.ends : undefined,
    destruct: value.destruct === true || undefined,
  };
}

/** False also for bytes that are no secret key. */
export function isKeyOf(secretKey: Uint8Array, pubkey: string): boolean {
  try {
    return publicKeyOf(secretKey) === pubkey;
  } catch {
    return false;
  }
}
