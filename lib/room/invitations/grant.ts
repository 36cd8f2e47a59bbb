import { toBase64url } from '../../crypto/bytes.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { Seconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { readSecret, requireKey, requireSecret } from '../epochs/epoch-fields.ts';
import { hexEquals } from '../hex.ts';
import { deriveRoom, isEpoch } from '../room-keys.ts';
import { type AnswerParts, type AskedRequest, openAnswer, sealAnswer } from './answer.ts';
import {
  type DelegationChain,
  extendDelegation,
  readDelegationChain,
  requireResponder,
  verifyInvitationDelegation,
} from './delegation.ts';
import { deriveInvitationId } from './invitation-keys.ts';

/** The room's present key, which its owner gives to each approved device. */
export type ApprovedEpoch = {
  readonly epoch: number;
  readonly secret: Uint8Array;
  /** When the room changed to this key. */
  readonly rotatedAt: Seconds;
};

export type GrantParts = AnswerParts & {
  /** The id of the request. */
  readonly request: string;
  readonly roomSecret: Uint8Array;
  /** The chain that gives the responder its right to answer. The inviter has none. */
  readonly delegation?: DelegationChain | undefined;
  /** The room's present epoch, for the new member. */
  readonly epoch?: number | undefined;
  /** Present exactly for an invitation whose owner approves each device. */
  readonly approvedEpoch?: ApprovedEpoch | undefined;
};

/** With this, a device can enter, and can answer others who ask. */
export type DelegatedAdmission = {
  readonly secret: Uint8Array;
  readonly delegate: { readonly delegateSk: Uint8Array; readonly chain: DelegationChain };
  readonly epoch: number | null;
};

export type OwnerApprovedAdmission = { readonly secret: Uint8Array; readonly epoch: ApprovedEpoch };

const DELEGATED = 2;
const OWNER_APPROVED = 3;

/** Throws when the responder may not admit anybody, or not in this way. */
export function encodeInvitationGrant(parts: GrantParts): NostrEvent {
  const { invitation, responderSk, roomSecret, now, delegation = [] } = parts;
  requireSecret(responderSk, 'inviter secret key');
  requireSecret(roomSecret, 'room secret');
  const { roomId } = deriveRoom(roomSecret);
  requireResponder(invitation, { responder: publicKeyOf(responderSk), roomId, chain: delegation }, now);
  const requester = requireKey(parts.requester, 'requester');
  const request = requireKey(parts.request, 'request id');
  const body =
    invitation.ownerApprovedRoom === undefined
      ? delegatedBody({ ...parts, requester, request }, roomId)
      : ownerApprovedBody({ ...parts, request }, roomId);
  return sealAnswer(body, { invitation, responderSk, requester, now });
}

function delegatedBody({ invitation, delegation = [], ...parts }: GrantParts, room: string) {
  const { responderSk, requester, request, roomSecret, now, epoch, approvedEpoch } = parts;
  if (approvedEpoch) throw new Error('a fresh epoch requires an owner-approved invitation');
  const link = { invitation: deriveInvitationId(invitation), room, delegate: requester };
  return {
    v: DELEGATED,
    request,
    secret: toBase64url(roomSecret),
    delegation: extendDelegation(delegation, link, responderSk, now),
    epoch: isEpoch(epoch) ? epoch : undefined,
  };
}

function ownerApprovedBody({ invitation, delegation = [], ...parts }: GrantParts, roomId: string) {
  const { request, roomSecret, now, epoch, approvedEpoch } = parts;
  if (delegation.length > 0 || epoch !== undefined || !approvedEpoch || !isFresh(approvedEpoch, roomSecret, now)) {
    throw new Error('owner-approved admission requires the root and a fresh epoch');
  }
  if (!hexEquals(invitation.ownerApprovedRoom ?? '', roomId)) {
    throw new Error('owner-approved invitation names another room');
  }
  return {
    v: OWNER_APPROVED,
    request,
    secret: toBase64url(roomSecret),
    epoch: approvedEpoch.epoch,
    epochSecret: toBase64url(approvedEpoch.secret),
    rotatedAt: approvedEpoch.rotatedAt,
  };
}

export function decodeDelegatedGrant(event: NostrEvent, asked: AskedRequest): DelegatedAdmission | null {
  const { invitation, requesterSk, now } = asked;
  const body = invitation.ownerApprovedRoom === undefined ? openAnswer(event, asked) : null;
  if (body?.v !== DELEGATED) return null;
  const secret = readSecret(body.secret);
  const chain = readDelegationChain(body.delegation);
  const own = chain?.at(-1);
  if (!secret || !chain || !own) return null;
  if (own.issuer !== event.pubkey || own.room !== deriveRoom(secret).roomId) return null;
  if (verifyInvitationDelegation(invitation, chain, now) !== publicKeyOf(requesterSk)) return null;
  return {
    secret,
    delegate: { delegateSk: requesterSk.slice(), chain },
    epoch: isEpoch(body.epoch) ? body.epoch : null,
  };
}

/** Reads the grant of an owner. Such a device cannot admit others. */
export function decodeOwnerApprovedGrant(event: NostrEvent, asked: AskedRequest): OwnerApprovedAdmission | null {
  const { ownerApprovedRoom, inviter } = asked.invitation;
  if (ownerApprovedRoom === undefined || event.pubkey !== inviter) return null;
  const body = openAnswer(event, asked);
  if (body?.v !== OWNER_APPROVED || body.delegation !== undefined) return null;
  const secret = readSecret(body.secret);
  const epochSecret = readSecret(body.epochSecret);
  const { epoch, rotatedAt } = body;
  if (!secret || !epochSecret || typeof epoch !== 'number' || typeof rotatedAt !== 'number') return null;
  const approved = { epoch, secret: epochSecret, rotatedAt };
  const isSound =
    hexEquals(ownerApprovedRoom, deriveRoom(secret).roomId) && isFresh(approved, secret, event.created_at);
  return isSound ? { secret, epoch: approved } : null;
}

/** The present key must differ from the room's first one, or removed people could read the new member's messages. */
function isFresh({ epoch, secret, rotatedAt }: ApprovedEpoch, roomSecret: Uint8Array, now: Seconds): boolean {
  if (!isEpoch(epoch) || epoch === 0 || secret.length !== roomSecret.length) return false;
  if (!Number.isSafeInteger(rotatedAt) || rotatedAt <= 0 || rotatedAt > now) return false;
  return secret.some((byte, index) => byte !== roomSecret[index]);
}
