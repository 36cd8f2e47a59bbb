import { isHexKeyInAnyCase } from '../../check.ts';
import { decryptNip44, encryptNip44 } from '../../crypto/nip44.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { Seconds } from '../../flow/clock.ts';
import { type NostrEvent, readEvent, signEvent, tagValue } from '../../nostr/event.ts';
import { verifyEventUncached } from '../../nostr/event-verifier.ts';
import { isTimely, MOST_SECONDS_APART, openBody } from '../epochs/epoch-fields.ts';
import { hexEquals } from '../hex.ts';
import { KINDS } from '../kinds.ts';
import { sanitiseDisplayName } from '../names.ts';
import { verifyInvitationAccountProof } from './account-proof.ts';
import type { RoomInvitation } from './invitation.ts';
import { deriveInvitationId, deriveInvitationRequestKey } from './invitation-keys.ts';

/** A request of a person with the link to join the room. */
export type JoinRequest = {
  /** The id of the event. Repetitions have the same one. */
  readonly id: string;
  /** The key that the device made for this request. */
  readonly device: string;
  readonly name: string | null;
  /** The key that the person claims to have. */
  readonly participant: string | null;
  /** The person's proven key: they have signed for the device. */
  readonly verifiedParticipant: string | null;
};

export type JoinRequestParts = {
  readonly invitation: RoomInvitation;
  readonly requesterSk: Uint8Array;
  /** With an account proof, this is the proof's own time. */
  readonly now: Seconds;
  readonly name?: string | undefined;
  readonly participant?: string | undefined;
  readonly accountProof?: NostrEvent | undefined;
};

/**
 * Relays pass on no event of this kind that is older than a minute. When it is dated ahead, the request reaches members who
 * come online until it ends.
 */
export const REQUEST_AHEAD_SECONDS = 30;

/** A guest's clock may be as wrong as in any other question, whether or not their program dates requests ahead. */
const isInTime = (event: NostrEvent, now: Seconds): boolean =>
  isTimely(event, now) || isTimely(event, now + REQUEST_AHEAD_SECONDS);

/** Whether the guest's clock is so far ahead that their program would find every answer too old. */
export const isTooFarAhead = ({ created_at }: NostrEvent, now: Seconds): boolean =>
  created_at > now + REQUEST_AHEAD_SECONDS + MOST_SECONDS_APART;

export function encodeInvitationRequest(parts: JoinRequestParts): NostrEvent {
  const { invitation, requesterSk, now, name, participant, accountProof } = parts;
  const device = publicKeyOf(requesterSk);
  if (accountProof) {
    const isSound = participant && verifyInvitationAccountProof(accountProof, { invitation, device, participant, now });
    if (!isSound) throw new Error('invalid invitation account proof');
  }
  const tags = [
    ['d', deriveInvitationId(invitation)],
    ['p', invitation.inviter],
  ];
  // the order of the fields is part of the format, and JSON leaves out undefined ones
  const body = { v: 1, device, name: sanitiseDisplayName(name) ?? undefined, participant, accountProof };
  const content = encryptNip44(JSON.stringify(body), deriveInvitationRequestKey(invitation));
  return signEvent({ kind: KINDS.INVITATION_REQUEST, created_at: now, tags, content }, requesterSk);
}

export function decodeInvitationRequest(
  event: NostrEvent,
  invitation: RoomInvitation,
  now: Seconds,
): JoinRequest | null {
  if (event.kind !== KINDS.INVITATION_REQUEST || !isInTime(event, now)) return null;
  if (tagValue(event, 'd') !== deriveInvitationId(invitation)) return null;
  if (!hexEquals(tagValue(event, 'p') ?? '', invitation.inviter) || !verifyEventUncached(event)) return null;

  const body = openBody(() => decryptNip44(event.content, deriveInvitationRequestKey(invitation)));
  if (typeof body?.device !== 'string' || !hexEquals(body.device, event.pubkey)) return null;
  const device = event.pubkey;
  const participant = isHexKeyInAnyCase(body.participant) ? body.participant.toLowerCase() : null;
  const proof = readEvent(body.accountProof);
  const isVerified =
    participant &&
    proof &&
    verifyInvitationAccountProof(proof, { invitation, device, participant, now: event.created_at });
  return {
    id: event.id,
    device,
    name: sanitiseDisplayName(body.name),
    participant,
    verifiedParticipant: isVerified ? participant : null,
  };
}
