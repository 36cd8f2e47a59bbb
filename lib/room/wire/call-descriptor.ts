/*
 * Seals and opens the notice in which a device offers servers for the room's calls. Sealing
 * encrypts the descriptor as JSON under the epoch's key, puts the epoch's id in the `d` tag and
 * signs with the device's key. Opening matches kind and epoch, decrypts, reads the fields, then
 * checks the credential, the policy if there is one, and last that the named device signed the
 * event. A failed check gives null for the whole descriptor, whereas a malformed server in a list
 * costs just that server.
 */
import { type CallAccess, readCallAccess } from '../../call-relay-node/call-access.ts';
import { isHexKeyInAnyCase, isRecord } from '../../check.ts';
import { encryptNip44, openNip44Object } from '../../crypto/nip44.ts';
import type { Seconds } from '../../flow/clock.ts';
import { type NostrEvent, readEvent, signEvent, tagValue } from '../../nostr/event.ts';
import { type EventCheck, verifyEventUncached } from '../../nostr/event-verifier.ts';
import { evaluateAccess, type RoomPolicy } from '../access/room-policy.ts';
import { verifyDeviceCredential } from '../credentials/device-credential.ts';
import { capExpirationTag, type Expiry } from '../events/expiration.ts';
import { hexEquals } from '../hex.ts';
import { ROOM_EVENT_KINDS } from '../kinds.ts';
import type { ScopeKey } from '../room-keys.ts';

/** The servers that a device offers for the room's calls. */
export type CallDescriptor = {
  readonly device: string;
  readonly participant: string;
  /** Proves that the device acts for the participant. */
  readonly credential: NostrEvent;
  readonly proof?: unknown;
  readonly forwarders: readonly Forwarder[];
  readonly iceServers: readonly IceServer[];
  /** Lets the room use a call-relay node. */
  readonly wirrel?: CallAccess | undefined;
  readonly updatedAt: Seconds;
};

/** A server that forwards the media of a call, which it cannot read. */
export type Forwarder = {
  readonly url: string;
  readonly pubkey?: string | undefined;
  readonly label?: string | undefined;
};

/** A server that helps two devices to connect, as WebRTC defines it. */
export type IceServer = {
  readonly urls: readonly string[];
  readonly username?: string | undefined;
  readonly credential?: string | undefined;
};

export type DescriptorOpening = {
  readonly roomId: string;
  readonly epoch: ScopeKey;
  readonly now: Seconds;
  /**
   * Without a policy, opening does not judge whether the participant may be in the room, so a
   * caller that omits it has to judge that itself.
   */
  readonly policy?: RoomPolicy | undefined;
  /** A caller that has checked the event's signature before passes its own function. */
  readonly verify?: EventCheck | undefined;
};

/**
 * The limit itself is still accepted: with `now` at 1000, a descriptor dated 1060 opens and one
 * dated 1061 gives null.
 */
const AHEAD_SECONDS = 60;

/**
 * `deviceSk` must belong to `descriptor.device`, or `openCallDescriptor` refuses the event. The
 * event takes its time from `updatedAt`, not from a clock.
 */
export function sealCallDescriptor(
  descriptor: CallDescriptor,
  { epoch, deviceSk, expiresAt }: { epoch: ScopeKey; deviceSk: Uint8Array; expiresAt?: Expiry | undefined },
): NostrEvent {
  const content = encryptNip44(JSON.stringify(descriptor), epoch.key);
  const tags = capExpirationTag([['d', epoch.id]], expiresAt);
  return signEvent({ kind: ROOM_EVENT_KINDS.DESCRIPTOR, created_at: descriptor.updatedAt, tags, content }, deviceSk);
}

/** The descriptor, if the room allows its sender and it comes from their device. */
export function openCallDescriptor(event: NostrEvent, opening: DescriptorOpening): CallDescriptor | null {
  const { roomId, epoch, now, policy, verify = verifyEventUncached } = opening;
  if (event.kind !== ROOM_EVENT_KINDS.DESCRIPTOR || !hexEquals(tagValue(event, 'd') ?? '', epoch.id)) return null;
  const descriptor = readDescriptor(event, epoch.key);
  if (!descriptor || descriptor.updatedAt > now + AHEAD_SECONDS) return null;

  const { device, participant, credential, proof } = descriptor;
  // The credential has to name the same device and participant as the descriptor, else a member
  // could enclose somebody else's credential under a different name. `readDescriptor` has put both
  // keys in lower case, which matters because `!==` heeds case.
  const vouched = verifyDeviceCredential(credential, { roomId, now });
  if (!vouched.ok || vouched.device !== device || vouched.participant !== participant) return null;
  if (policy && !evaluateAccess(policy, participant, proof, now, roomId).admitted) return null;
  // `pubkey` is just what the event says of itself, so its match with `device` counts only
  // together with a valid signature. An event that failed earlier never gets as far as the
  // signature check.
  return hexEquals(event.pubkey, device) && verify(event) ? descriptor : null;
}

/**
 * Null when a key, the credential or the time is unusable, since the checks in
 * `openCallDescriptor` need them. `proof` passes through as it came, for `evaluateAccess` to
 * judge.
 */
function readDescriptor(event: NostrEvent, key: Uint8Array): CallDescriptor | null {
  const value = openNip44Object(event.content, key);
  if (!value || !isHexKeyInAnyCase(value.device) || !isHexKeyInAnyCase(value.participant)) return null;
  const credential = readEvent(value.credential);
  if (!credential || typeof value.updatedAt !== 'number') return null;
  return {
    device: value.device.toLowerCase(),
    participant: value.participant.toLowerCase(),
    credential,
    proof: value.proof,
    forwarders: readList(value.forwarders, readForwarder),
    iceServers: readList(value.iceServers, readIceServer),
    wirrel: readCallAccess(value.wirrel) ?? undefined,
    updatedAt: value.updatedAt,
  };
}

function readForwarder({ url, pubkey, label }: Readonly<Record<string, unknown>>): Forwarder | null {
  if (typeof url !== 'string' || !url) return null;
  return { url, pubkey: textOf(pubkey)?.toLowerCase(), label: textOf(label) };
}

/**
 * One bad address drops the whole server, whereas a username or credential that is not a string is
 * left out and the server stays.
 */
function readIceServer({ urls, username, credential }: Readonly<Record<string, unknown>>): IceServer | null {
  if (!Array.isArray(urls) || urls.length === 0 || !urls.every((url) => typeof url === 'string' && url)) return null;
  return { urls, username: textOf(username), credential: textOf(credential) };
}

/** Leaves out items that cannot be read. */
const readList = <T>(value: unknown, read: (item: Readonly<Record<string, unknown>>) => T | null): T[] =>
  (Array.isArray(value) ? value : []).flatMap((item) => (isRecord(item) ? (read(item) ?? []) : []));

const textOf = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined);
