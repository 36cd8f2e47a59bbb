/*
 * Reads the record that a device keeps of a room and refuses it as a whole if one part does not
 * fit the others. The parser takes an unknown value, checks it part by part and builds a new
 * object from what has passed. The functions that hand out the epoch secret and the authority's
 * secret key run the same parser first, so they decode only text that it has accepted.
 */
import { hasOnly, isHexKey, isRecord } from '../check.ts';
import { fromBase64url } from '../crypto/bytes.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { readSecret } from './epochs/epoch-fields.ts';
import { type EpochSecret, isEpochOfRoom } from './invitations/epoch-invitation.ts';
import { isEpoch } from './room-keys.ts';

/** What a device keeps of a room that it entered by an epoch invitation. Its secrets are base64url text. */
export type CircleMembership = {
  readonly v: 1;
  readonly roomId: string;
  readonly authority: string;
  readonly current: { readonly epoch: number; readonly secret: string };
  readonly invitation?: CircleInvitation;
  /** Present only on devices that may invite and remove people. */
  readonly authorityKey?: string;
};

type CircleInvitation = { readonly v: 2 | 3 | 4; readonly bearer: string; readonly inviter: string };

const FIELDS = ['v', 'roomId', 'authority', 'current', 'invitation', 'authorityKey'];

export function parseCircleMembership(value: unknown): CircleMembership | null {
  if (!isRecord(value) || !hasOnly(value, FIELDS) || value.v !== 1) return null;
  const { roomId, authority, authorityKey } = value;
  if (!isHexKey(roomId) || !isHexKey(authority)) return null;
  const current = readCurrent(value.current, roomId);
  // Undefined means that the record has no invitation, null that it has one which was refused. An
  // invitation that is stored as null is therefore an error and not an absent one.
  const invitation = value.invitation === undefined ? undefined : readInvitation(value.invitation, authority);
  if (!current || invitation === null) return null;
  // The invitation is spread in only if there is one, so that its absence leaves no key with the
  // value undefined.
  const membership = { v: 1, roomId, authority, current, ...(invitation && { invitation }) } as const;
  if (authorityKey === undefined) return membership;
  // A key that does not belong to the authority refuses the whole record. It is not returned
  // without the key.
  return isKeyOf(authorityKey, authority) ? { ...membership, authorityKey } : null;
}

export function circleMembershipEpoch(value: unknown): EpochSecret {
  const { epoch, secret } = requireMembership(value).current;
  return { epoch, secret: fromBase64url(secret) };
}

/**
 * Null means that the record is sound but has no authority key. An unsound record throws.
 */
export function circleAuthorityKey(value: unknown): Uint8Array | null {
  const { authorityKey } = requireMembership(value);
  return authorityKey === undefined ? null : fromBase64url(authorityKey);
}

function requireMembership(value: unknown): CircleMembership {
  const membership = parseCircleMembership(value);
  if (!membership) throw new TypeError('Invalid circle membership');
  return membership;
}

function readCurrent(value: unknown, roomId: string): CircleMembership['current'] | null {
  if (!isRecord(value) || !hasOnly(value, ['epoch', 'secret'])) return null;
  const { epoch, secret: text } = value;
  const secret = readSecret(text);
  // The decoded secret is needed only for the comparison with the room. The text is returned,
  // because that is the form in which the record keeps it.
  return isEpoch(epoch) && secret && isEpochOfRoom({ epoch, secret }, roomId)
    ? { epoch, secret: text as string }
    : null;
}

function readInvitation(value: unknown, authority: string): CircleInvitation | null {
  if (!isRecord(value) || !hasOnly(value, ['v', 'bearer', 'inviter'])) return null;
  const { v, bearer, inviter } = value;
  // The inviter must equal the authority, whose form was checked before, so it needs no check of
  // its own form.
  if ((v !== 2 && v !== 3 && v !== 4) || inviter !== authority || !readSecret(bearer)) return null;
  return { v, bearer: bearer as string, inviter: authority };
}

/**
 * Derives the public key and compares it, so a well-formed secret key of somebody else is refused
 * too.
 */
function isKeyOf(text: unknown, pubkey: string): text is string {
  const key = readSecret(text);
  try {
    return key !== null && publicKeyOf(key) === pubkey;
  } catch {
    return false; // 32 bytes that are no secret key
  }
}
