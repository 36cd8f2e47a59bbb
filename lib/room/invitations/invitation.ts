import { isHexKeyInAnyCase } from '../../check.ts';
import { randomBytes } from '../../crypto/bytes.ts';
import { newSecretKey, publicKeyOf } from '../../crypto/nostr-keys.ts';

/** A link has an invitation instead of the room's secret. An invitation can be replaced without a change of the room. */
export type RoomInvitation = {
  /** 32 bytes that every holder of the link has. */
  readonly bearer: Uint8Array;
  /** The key that signs for the invitation: its grants, its group invitation and its end. */
  readonly inviter: string;
  /** A group link, which opens the room also while no member is online. */
  readonly persistent: boolean;
  /** The key that rekeys the room, when that is not the inviter. */
  readonly authority?: string;
  /** The room whose owner approves each device that asks. */
  readonly ownerApprovedRoom?: string;
};

export const BEARER_BYTES = 32;

/** The secret key stays on the device that made the invitation. One inviter may make several. */
export function createRoomInvitation(
  persistent = false,
  inviterSk = newSecretKey(),
): {
  readonly invitation: RoomInvitation;
  readonly inviterSk: Uint8Array;
} {
  const invitation = roomInvitation(randomBytes(BEARER_BYTES), publicKeyOf(inviterSk), persistent);
  return { invitation, inviterSk };
}

/** Throws when the parts of a link are not a valid invitation. */
export function roomInvitation(bearer: Uint8Array, inviter: string, persistent = false): RoomInvitation {
  if (bearer.length !== BEARER_BYTES) throw new Error('invitation bearer must be 32 bytes');
  if (!isHexKeyInAnyCase(inviter)) throw new Error('inviter pubkey must be 32-byte hex');
  return { bearer, inviter: inviter.toLowerCase(), persistent };
}

export const invitationAuthority = ({ authority, inviter }: RoomInvitation): string => authority ?? inviter;
