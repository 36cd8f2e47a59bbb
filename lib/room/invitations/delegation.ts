import { isHexKeyInAnyCase, isRecord } from '../../check.ts';
import { sha256 } from '../../crypto/hash.ts';
import { publicKeyOf, signDigest, verifyDigest } from '../../crypto/nostr-keys.ts';
import type { Seconds } from '../../flow/clock.ts';
import { LABELS } from '../labels.ts';
import type { RoomInvitation } from './invitation.ts';
import { deriveInvitationId } from './invitation-keys.ts';

/** An admitted device may admit others, so that an invitation works while the person who made it is away. */
export type InvitationDelegation = {
  /** The invitation's id. */
  readonly invitation: string;
  readonly room: string;
  /** The inviter, or the delegate of the link before. */
  readonly issuer: string;
  /** The device that may answer from now on. */
  readonly delegate: string;
  readonly expiresAt: Seconds;
  readonly sig: string;
};

/** From the inviter to the device that answers, oldest first. The inviter needs none. */
export type DelegationChain = readonly InvitationDelegation[];

const MAX_DEPTH = 16;
const LIFE_SECONDS = 12 * 60 * 60;

/** The device that may answer, in lower case. Null when the chain is invalid. */
export function verifyInvitationDelegation(
  invitation: RoomInvitation,
  chain: DelegationChain,
  now: Seconds,
): string | null {
  if (chain.length > MAX_DEPTH) return null;
  const id = deriveInvitationId(invitation);
  let responder = invitation.inviter;
  for (const link of chain) {
    if (link.invitation !== id || link.room !== chain[0]?.room || link.issuer !== responder) return null;
    if (link.expiresAt <= now || !verifyDigest(link.sig, digestOf(link), link.issuer)) return null;
    responder = link.delegate;
  }
  return responder;
}

/** Throws unless the device may hand out this room's secret. */
export function requireResponder(
  invitation: RoomInvitation,
  {
    responder,
    roomId,
    chain,
  }: { readonly responder: string; readonly roomId: string; readonly chain: DelegationChain },
  now: Seconds,
): void {
  if (verifyInvitationDelegation(invitation, chain, now) !== responder) throw notDelegated();
  if (chain.some(({ room }) => room !== roomId)) throw new Error('delegation names another room');
  if (chain.length === MAX_DEPTH) throw new Error('invitation delegation is at maximum depth');
}

export const notDelegated = (): Error => new Error('responder is not delegated for invitation');

/** A device cannot delegate for longer than its own right lasts, so the earliest end counts. */
export const delegationEnd = (chain: DelegationChain): Seconds =>
  Math.min(...chain.map(({ expiresAt }) => expiresAt), Number.POSITIVE_INFINITY);

/** Whether the device at the end of the chain may admit others. A device that may not can still enter the room itself. */
export const canLetIn = (chain: DelegationChain, now: Seconds): boolean =>
  chain.length < MAX_DEPTH && delegationEnd(chain) > now;

export function extendDelegation(
  chain: DelegationChain,
  terms: Pick<InvitationDelegation, 'invitation' | 'room' | 'delegate'>,
  issuerSk: Uint8Array,
  now: Seconds,
): DelegationChain {
  const { invitation, room, delegate } = terms;
  const expiresAt = Math.min(delegationEnd(chain), now + LIFE_SECONDS);
  const link = { invitation, room, issuer: publicKeyOf(issuerSk), delegate, expiresAt };
  return [...chain, { ...link, sig: signDigest(digestOf(link), issuerSk) }];
}

/** Checks the shape alone and returns the keys in lower case. Also for chains that this device has stored. */
export function readDelegationChain(value: unknown): DelegationChain | null {
  if (!Array.isArray(value) || value.length > MAX_DEPTH) return null;
  const chain = value.map(readLink);
  return chain.includes(null) ? null : (chain as InvitationDelegation[]);
}

function readLink(value: unknown): InvitationDelegation | null {
  if (!isRecord(value)) return null;
  const { invitation, room, issuer, delegate, expiresAt, sig } = value;
  if (
    !isHexKeyInAnyCase(invitation) ||
    !isHexKeyInAnyCase(room) ||
    !isHexKeyInAnyCase(issuer) ||
    !isHexKeyInAnyCase(delegate)
  )
    return null;
  if (!Number.isSafeInteger(expiresAt) || typeof sig !== 'string') return null;
  return {
    invitation: invitation.toLowerCase(),
    room: room.toLowerCase(),
    issuer: issuer.toLowerCase(),
    delegate: delegate.toLowerCase(),
    expiresAt: expiresAt as number,
    sig: sig.toLowerCase(),
  };
}

const digestOf = ({ invitation, room, issuer, delegate, expiresAt }: Omit<InvitationDelegation, 'sig'>): Uint8Array =>
  sha256([LABELS.invitationDelegation, invitation, room, issuer, delegate, expiresAt].join(':'));
