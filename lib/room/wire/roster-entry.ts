import { isHexKeyInAnyCase, isRecord } from '../../check.ts';
import { isXOnlyPubkey } from '../../crypto/nostr-keys.ts';
import type { Seconds } from '../../flow/clock.ts';
import { normaliseLightningAddress } from '../../lightning-address.ts';
import { type NostrEvent, readEvent } from '../../nostr/event.ts';
import { sanitiseDisplayName } from '../names.ts';
import { type AgentOwnerAttestation, readAgentOwner, weighOwnership } from './agent-owner.ts';
import { parseRosterProfile, type ReadStillImage, type RosterProfile } from './roster-profile.ts';

/** What a device tells the other devices in the room about itself. */
export type RosterEntry = {
  readonly participant: string;
  readonly device: string;
  /** Proves that the device acts for the participant. */
  readonly credential: NostrEvent;
  /** For rooms that require a proof. `evaluateAccess` reads it. */
  readonly proof?: unknown;
  /** Distinguishes two windows that share a device key. */
  readonly sid?: string | undefined;
  readonly updatedAt: Seconds;
  /** The media that the device sends into a call, at most one track of each role. */
  readonly tracks: readonly RosterTrack[];
  /** Roles that a person's devices take over from each other, each with the time of the claim in seconds. */
  readonly claims: ReadonlyMap<string, number>;
  readonly name?: string | undefined;
  /** Milliseconds. */
  readonly nameAt?: number | undefined;
  /** `nameAt` is when the person said the name. Earlier versions give the time at which the device came in. */
  readonly nameSaid?: true | undefined;
  readonly profile?: RosterProfile | undefined;
  /** Milliseconds. */
  readonly profileAt?: number | undefined;
  readonly call?: CallRecord | undefined;
  readonly callProfile?: 2 | undefined;
  readonly recordingProfile?: 2 | 3 | 4 | undefined;
  /** Describes a recording that the device makes. `lib/session/live-recordings.ts` reads it. */
  readonly liveRecording?: unknown;
  /** How much media of other members the device can forward. `lib/calls/assist/offer.ts` reads it. */
  readonly assist?: unknown;
  /** The device's key for call relays. */
  readonly wirrelKey?: string | undefined;
  /** The last entry of a device that leaves. */
  readonly left?: true | undefined;
  /** An answer to a new device, which gets no further answer. */
  readonly reply?: true | undefined;
  /** The device is a program, not a person. */
  readonly agent?: true | undefined;
  /** The person for whom an agent acts. They are proven, or only claimed by the agent. */
  readonly owner?: AgentOwnerAttestation | undefined;
  readonly ownerClaim?: AgentOwnerAttestation | undefined;
  /** The agent wants to know when its messages arrive. */
  readonly requestReceipts?: true | undefined;
  /** The address at which an agent accepts sats for the person who runs it. */
  readonly zap?: string | undefined;
};

export const TRACK_ROLES = ['camera', 'mic', 'screen', 'screen-audio'] as const;
export type TrackRole = (typeof TRACK_ROLES)[number];
export type RosterTrack = { readonly trackId: string; readonly role: TrackRole; readonly muted?: true | undefined };

/** `id` has 32 hex digits. */
export type CallRecord = { readonly id: string; readonly since: Seconds };

/** Clocks may differ by this much. An entry from further ahead would outlast every later one. */
const AHEAD_SECONDS = 60;

export type EntryReading = {
  readonly now: Seconds;
  readonly readImage: ReadStillImage;
};

/** Leaves out malformed fields that are not needed. The caller checks whether the device sent the entry and may speak at all. */
export function readRosterEntry(value: unknown, { now, readImage }: EntryReading): RosterEntry | null {
  if (!isRecord(value)) return null;
  const { updatedAt, sid } = value;
  const credential = readEvent(value.credential);
  if (!isHexKeyInAnyCase(value.participant) || !isHexKeyInAnyCase(value.device) || !credential) return null;
  if (!isTime(updatedAt) || updatedAt > now + AHEAD_SECONDS) return null;

  const participant = value.participant.toLowerCase();
  const latestMs = (Math.min(updatedAt, now) + AHEAD_SECONDS) * 1000;
  const momentOf = (ms: unknown) => (isTime(ms) && ms > 0 && ms <= latestMs ? ms : undefined);
  const profileAt = momentOf(value.profileAt);
  const profile = profileAt && parseRosterProfile(value.profile, participant, now, readImage);
  const isAgent = value.agent === true;
  return {
    participant,
    device: value.device.toLowerCase(),
    credential,
    proof: value.proof,
    sid: typeof sid === 'string' && /^[0-9a-f]{8}$/i.test(sid) ? sid.toLowerCase() : undefined,
    updatedAt,
    tracks: readTracks(value.tracks),
    claims: readClaims(value.claims, now + AHEAD_SECONDS),
    name: sanitiseDisplayName(value.name) ?? undefined,
    nameAt: momentOf(value.nameAt),
    nameSaid: flag(value.nameSaid),
    profile: profile || undefined,
    profileAt,
    call: readCallRecord(value.call) ?? undefined,
    callProfile: value.callProfile === 2 ? 2 : undefined,
    recordingProfile: [2, 3, 4].includes(value.recordingProfile as number)
      ? (value.recordingProfile as RosterEntry['recordingProfile'])
      : undefined,
    liveRecording: value.liveRecording,
    assist: value.assist,
    wirrelKey:
      isHexKeyInAnyCase(value.wirrelKey) && isXOnlyPubkey(value.wirrelKey) ? value.wirrelKey.toLowerCase() : undefined,
    left: flag(value.left),
    reply: flag(value.reply),
    agent: flag(value.agent),
    ...(isAgent && {
      requestReceipts: flag(value.requestReceipts),
      zap: typeof value.zap === 'string' ? (normaliseLightningAddress(value.zap) ?? undefined) : undefined,
      ...readOwnership(value, participant, now),
    }),
  };
}

/** The person for whom an agent acts, as far as its attestation proves that at this time. */
export function readOwnership(
  { owner, ownerClaim }: Readonly<Record<string, unknown>>,
  agent: string,
  now: Seconds,
): Pick<RosterEntry, 'owner' | 'ownerClaim'> {
  for (const attestation of [readAgentOwner(owner), readAgentOwner(ownerClaim)]) {
    if (!attestation) continue;
    const strength = weighOwnership(attestation, agent, now);
    if (strength) return strength === 'proof' ? { owner: attestation } : { ownerClaim: attestation };
  }
  return {};
}

export function readCallRecord(value: unknown): CallRecord | null {
  if (!isRecord(value)) return null;
  const { id, since } = value;
  if (typeof id !== 'string' || !/^[0-9a-f]{32}$/i.test(id)) return null;
  return typeof since === 'number' && since >= 0 && Number.isFinite(since)
    ? { id: id.toLowerCase(), since: Math.floor(since) }
    : null;
}

function readTracks(value: unknown): readonly RosterTrack[] {
  const byRole = new Map<TrackRole, RosterTrack>();
  for (const track of Array.isArray(value) ? value : []) {
    if (!isRecord(track) || typeof track.trackId !== 'string') continue;
    const role = TRACK_ROLES.find((each) => each === track.role);
    if (role && !byRole.has(role)) byRole.set(role, { trackId: track.trackId, role, muted: flag(track.muted) });
  }
  return [...byRole.values()];
}

function readClaims(value: unknown, latest: number): ReadonlyMap<string, number> {
  const claims = Object.entries(isRecord(value) ? value : {});
  return new Map(
    claims.filter((claim): claim is [string, number] => Number.isFinite(claim[1]) && (claim[1] as number) <= latest),
  );
}

const isTime = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;
const flag = (value: unknown): true | undefined => (value === true ? true : undefined);
