import { toHex } from '../../crypto/bytes.ts';
import { hmacSha256 } from '../../crypto/hash.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { Seconds } from '../../flow/clock.ts';
import { type NostrEvent, readEvent } from '../../nostr/event.ts';
import { evaluateAccess, type RoomPolicy, type RozudovProof } from '../access/room-policy.ts';
import { newerCredential, verifyDeviceCredential } from '../credentials/device-credential.ts';
import { constantTimeHexEquals } from '../hex.ts';
import { LABELS } from '../labels.ts';
import { deriveEpochRequestKey } from '../room-keys.ts';
import { requireKey, requireSecret } from './epoch-fields.ts';

/** With this, a device that asks for newer keys proves who it is and that it holds the room's first key. */
export type Introduction = {
  readonly roomId: string;
  readonly authority: string;
  readonly roomKey: Uint8Array;
  readonly deviceSk: Uint8Array;
  readonly credential: NostrEvent;
  readonly proof?: RozudovProof | undefined;
  /** What the person is called. Only for the room's authority: removed members can read what is said to all who hold the first key. */
  readonly name?: string | undefined;
  readonly now: Seconds;
};

/** A device whose introduction was checked. */
export type AskingDevice = {
  readonly device: string;
  readonly participant: string;
  readonly credential: NostrEvent;
  /** The id of its request. */
  readonly request: string;
  /** The name that the person gives. */
  readonly name?: string | undefined;
};

export type IntroductionCheck = {
  readonly roomId: string;
  readonly authority: string;
  readonly roomKey: Uint8Array;
  readonly policy?: RoomPolicy | undefined;
  readonly now: Seconds;
  /** People whose devices may still leave out the proof that they hold the room's key. */
  readonly legacyParticipants?: ReadonlySet<string> | undefined;
};

/** Only holders of the room's key can make this proof, for one authority, device and second. */
export function epochRequestAdmission(request: {
  readonly roomKey: Uint8Array;
  readonly roomId: string;
  readonly authority: string;
  readonly device: string;
  readonly createdAt: Seconds;
}): string {
  const { createdAt } = request;
  const roomId = requireKey(request.roomId, 'room id');
  const authority = requireKey(request.authority, 'authority pubkey');
  const device = requireKey(request.device, 'device pubkey');
  if (!Number.isSafeInteger(createdAt) || createdAt < 0) {
    throw new Error('created_at must be a non-negative integer');
  }
  const text = [LABELS.epochRequest, roomId, authority, device, createdAt].join(':');
  return toHex(hmacSha256(deriveEpochRequestKey(request.roomKey), text));
}

export function introduce({ deviceSk, credential, proof, now, ...room }: Introduction): object {
  requireSecret(deviceSk, 'device secret key');
  const admission = epochRequestAdmission({ ...room, device: publicKeyOf(deviceSk), createdAt: now });
  return { v: 1, credential, proof, admission };
}

/** `body` comes from the event, whose signature was checked. */
export function readIntroduction(
  event: NostrEvent,
  body: Readonly<Record<string, unknown>>,
  { roomId, authority, roomKey, policy, now, legacyParticipants }: IntroductionCheck,
): AskingDevice | null {
  const credential = readEvent(body.credential);
  if (!credential) return null;
  const check = verifyDeviceCredential(credential, { roomId, now });
  if (!check.ok || check.device !== event.pubkey) return null;
  const { device, participant } = check;

  if (typeof body.admission === 'string') {
    const expected = epochRequestAdmission({ roomKey, roomId, authority, device, createdAt: event.created_at });
    if (!constantTimeHexEquals(body.admission, expected)) return null;
  } else if (!legacyParticipants?.has(participant)) return null;

  if (policy && !evaluateAccess(policy, participant, body.proof, now, roomId).admitted) return null;
  return { device, participant, credential, request: event.id };
}

/** The credential with the device's present seal key. `known` is used only when it is for the same person and device. */
export function freshestCredential(
  { device, participant, credential }: AskingDevice,
  known: NostrEvent | null | undefined,
  room: { readonly roomId: string; readonly now: Seconds },
): NostrEvent {
  if (!known) return credential;
  const check = verifyDeviceCredential(known, room);
  const isTheirs = check.ok && check.device === device && check.participant === participant;
  return isTheirs ? newerCredential(credential, known) : credential;
}
