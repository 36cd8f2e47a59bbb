import { isHexKeyInAnyCase } from '../../check.ts';
import { fromHex, toHex } from '../../crypto/bytes.ts';
import { hkdfSha256 } from '../../crypto/hash.ts';
import { LABELS } from '../labels.ts';
import { BEARER_BYTES, type RoomInvitation } from './invitation.ts';

/** The identifier by which relays find the events of an invitation. It does not reveal the bearer. */
export function deriveInvitationId(invitation: RoomInvitation): string {
  requireBearer(invitation);
  const { bearer, ownerApprovedRoom, persistent, authority } = invitation;
  if (ownerApprovedRoom === undefined) return toHex(hkdfSha256(bearer, LABELS.invitationId));
  if (persistent || authority !== undefined) {
    throw new Error('an owner-approved invitation must name its own room authority');
  }
  if (!isHexKeyInAnyCase(ownerApprovedRoom)) throw new Error('room id must be 32-byte hex');
  return toHex(hkdfSha256(bearer, LABELS.ownerApprovedInvitationId, fromHex(ownerApprovedRoom)));
}

/** The key that seals requests to join. */
export function deriveInvitationRequestKey({ bearer, ownerApprovedRoom }: RoomInvitation): Uint8Array {
  return ownerApprovedRoom === undefined
    ? hkdfSha256(bearer, LABELS.invitationRequestKey)
    : hkdfSha256(bearer, LABELS.ownerApprovedInvitationRequestKey, fromHex(ownerApprovedRoom));
}

/** The key that opens the group invitation on the relays. */
export function deriveGroupInvitationKey(invitation: RoomInvitation): Uint8Array {
  if (!invitation.persistent) throw new Error('a persistent group invitation is required');
  requireBearer(invitation);
  return hkdfSha256(invitation.bearer, LABELS.groupInvitationKey);
}

function requireBearer({ bearer }: RoomInvitation): void {
  if (bearer.length !== BEARER_BYTES) throw new Error('invitation bearer must be 32 bytes');
}
