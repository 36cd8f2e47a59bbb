import { randomBytes, toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { encryptNip44, openNip44Object } from '../../crypto/nip44.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { Seconds } from '../../flow/clock.ts';
import { type NostrEvent, readEvent, signEvent, tagValue } from '../../nostr/event.ts';
import { verifyEventUncached } from '../../nostr/event-verifier.ts';
import { verifyDeviceCredential } from '../credentials/device-credential.ts';
import { capExpirationTag } from '../events/expiration.ts';
import { constantTimeHexEquals, hexEquals } from '../hex.ts';
import { ROOM_EVENT_KINDS } from '../kinds.ts';
import { LABELS } from '../labels.ts';

/**
 * A person adds another of their devices to a room. The new device proves that it read the code on the first one's screen, and
 * gets a credential that the person signs there.
 */
export type PairedRoom = {
  readonly roomId: string;
  readonly roomKey: Uint8Array;
  /** The room's end. */
  readonly endsAt?: Seconds | undefined;
};

const CODE_BYTES = 16;

export const newPairingCode = (): Uint8Array => randomBytes(CODE_BYTES);

/** The request of the new device. */
export function encodePairingRequest(
  room: PairedRoom,
  { code, deviceSk, now }: { readonly code: Uint8Array; readonly deviceSk: Uint8Array; readonly now: Seconds },
): NostrEvent {
  const device = publicKeyOf(deviceSk);
  const body = { device, proof: pairingProof(code, room.roomId, device) };
  return signEvent(sealed(ROOM_EVENT_KINDS.PAIRING_REQUEST, room, body, now), deviceSk);
}

/** Returns the device that asks. Null for one that never read the code. */
export function openPairingRequest(event: NostrEvent, room: PairedRoom, code: Uint8Array): string | null {
  const { device, proof } = open(ROOM_EVENT_KINDS.PAIRING_REQUEST, event, room);
  if (typeof device !== 'string' || typeof proof !== 'string' || !hexEquals(device, event.pubkey)) return null;
  return constantTimeHexEquals(proof, pairingProof(code, room.roomId, event.pubkey)) ? event.pubkey : null;
}

/** The answer of the device that is already in the room. */
export function encodePairingGrant(room: PairedRoom, credential: NostrEvent, deviceSk: Uint8Array): NostrEvent {
  const device = tagValue(credential, 'device') ?? '';
  const body = { credential };
  return signEvent(
    sealed(ROOM_EVENT_KINDS.PAIRING_GRANT, room, body, credential.created_at, [['p', device]]),
    deviceSk,
  );
}

/** Every member can write such an answer. Only `person` shows which one is right. */
export function openPairingGrant(
  event: NostrEvent,
  room: PairedRoom,
  expected: { readonly device: string; readonly now: Seconds; readonly person?: string | null | undefined },
): NostrEvent | null {
  const credential = readEvent(open(ROOM_EVENT_KINDS.PAIRING_GRANT, event, room).credential);
  if (!credential) return null;
  const check = verifyDeviceCredential(credential, { roomId: room.roomId, now: expected.now });
  if (!check.ok || !hexEquals(check.device, expected.device)) return null;
  return hexEquals(check.participant, expected.person ?? check.participant) ? credential : null;
}

const pairingProof = (code: Uint8Array, roomId: string, device: string): string =>
  toHex(sha256([LABELS.pairing, toHex(code), roomId, device].join(':')));

const DIGITS = 12;

/**
 * Both devices show these digits, so that the person confirms the right one. An attacker who has seen the link could search for
 * a device key with the same digits, but there are too many for the minute in which the person is asked.
 */
export function pairingDigits(code: Uint8Array, roomId: string, device: string): string {
  const number = BigInt(`0x${pairingProof(code, roomId, device)}`) % 10n ** BigInt(DIGITS);
  return number
    .toString()
    .padStart(DIGITS, '0')
    .replace(/\d{4}(?=\d)/g, '$& ');
}

function sealed(
  kind: number,
  { roomId, roomKey, endsAt }: PairedRoom,
  body: object,
  now: Seconds,
  tags: string[][] = [],
) {
  return {
    kind,
    created_at: now,
    tags: capExpirationTag([['d', roomId], ...tags], endsAt),
    content: encryptNip44(JSON.stringify(body), roomKey),
  };
}

/** Returns an empty object when the event is not for this room. */
function open(kind: number, event: NostrEvent, { roomId, roomKey }: PairedRoom): Readonly<Record<string, unknown>> {
  if (event.kind !== kind || !hexEquals(tagValue(event, 'd') ?? '', roomId) || !verifyEventUncached(event)) return {};
  return openNip44Object(event.content, roomKey) ?? {};
}
