import { isXOnlyPubkey } from '../../crypto/nostr-keys.ts';
import type { Seconds } from '../../flow/clock.ts';
import { type EventSigner, type NostrEvent, tagValue } from '../../nostr/event.ts';
import { signatureMemory } from '../../nostr/event-verifier.ts';
import { hexEquals } from '../hex.ts';
import { KINDS } from '../kinds.ts';
import { signTerms } from './sign-terms.ts';

/**
 * A device's key is not trusted because it signed something. It is trusted because a person has signed a credential for it: for
 * one room, or, with a person credential, for all their rooms and boards.
 */
export type CredentialTerms = {
  /** The person who signs. */
  readonly identity: EventSigner;
  readonly devicePubkey: string;
  readonly expiresAt: Seconds;
  readonly now: Seconds;
  /** Exactly one of these two is present. */
  readonly roomId?: string | undefined;
  readonly scope?: 'person' | undefined;
  readonly label?: string | undefined;
  /** The key to which copies for this device are encrypted. */
  readonly seal?: string | undefined;
};

export type ExpectedCredential =
  | { readonly identity: string; readonly now: Seconds }
  | { readonly roomId: string; readonly now: Seconds; readonly acceptPerson?: boolean | undefined };

export type CredentialCheck =
  | { readonly ok: true; readonly participant: string; readonly device: string }
  | { readonly ok: false; readonly reason: string };

export const PERSON_CREDENTIAL_MAX_SECONDS = 30 * 24 * 60 * 60;

/** The credential is valid, but the signer dated it earlier than asked. Ask again with an earlier expiry. */
export class RestampedCredentialExpiryError extends Error {
  override readonly name = 'RestampedCredentialExpiryError';
  readonly overBySeconds: number;

  constructor(overBySeconds: number) {
    super('the signer restamped created_at, and the requested expiry now runs longer than 30 days from it');
    this.overBySeconds = overBySeconds;
  }
}

export async function createDeviceCredential(terms: CredentialTerms): Promise<NostrEvent> {
  const { identity, expiresAt, now } = terms;
  const unsigned = { kind: KINDS.CREDENTIAL, created_at: now, tags: credentialTags(terms), content: '' };
  const credential = await signTerms(identity, unsigned, 'credential');
  const over = expiresAt - credential.created_at - PERSON_CREDENTIAL_MAX_SECONDS;
  if (terms.scope === 'person' && over > 0) throw new RestampedCredentialExpiryError(over);
  return credential;
}

/** Also checks the terms. The order of the tags is part of the wire format. */
function credentialTags({ identity, devicePubkey, expiresAt, now, roomId, scope, label, seal }: CredentialTerms) {
  const isPerson = scope === 'person';
  if (isPerson && roomId !== undefined) throw new Error('a person credential names no room');
  const subject = isPerson ? identity.pubkey : roomId;
  if (!subject) throw new Error('a room credential needs a room');
  if (isPerson && expiresAt > now + PERSON_CREDENTIAL_MAX_SECONDS) {
    throw new Error('a person credential may not run more than 30 days');
  }
  if (seal !== undefined && !isXOnlyPubkey(seal)) {
    throw new Error('a seal key must be an x-only public key on the curve');
  }
  return [
    ['d', subject],
    ['device', devicePubkey],
    ['expiration', String(expiresAt)],
    ...(isPerson ? [['scope', 'person']] : []),
    ...(label === undefined ? [] : [['label', label]]),
    ...(seal === undefined ? [] : [['seal', seal.toLowerCase()]]),
  ];
}

/** Every message and presence has its sender's credential, so the same few are checked again and again. */
const hasValidSignature = signatureMemory(4096);

/** A caller that has checked the signature before passes its own `verify`, because this is the most expensive part. */
export function verifyDeviceCredential(
  credential: NostrEvent,
  expected: ExpectedCredential,
  verify: (credential: NostrEvent) => boolean = hasValidSignature,
): CredentialCheck {
  const device = tagValue(credential, 'device');
  const reason = scopeFault(credential, expected) ?? lifetimeFault(credential, expected.now);
  if (reason) return { ok: false, reason };
  if (!device) return { ok: false, reason: 'no device' };
  if (!verify(credential)) return { ok: false, reason: 'bad signature' };
  return { ok: true, participant: credential.pubkey.toLowerCase(), device: device.toLowerCase() };
}

function scopeFault(credential: NostrEvent, expected: ExpectedCredential): string | null {
  if (credential.kind !== KINDS.CREDENTIAL) return 'wrong kind';
  const subject = tagValue(credential, 'd');
  const scope = tagValue(credential, 'scope');
  if (subject === undefined) return 'no scope';
  if (scope !== undefined && scope !== 'person') return 'unknown scope';

  const isPerson = scope === 'person';
  if ('identity' in expected) {
    if (!isPerson) return 'not a person credential';
    return hexEquals(subject, expected.identity) && hexEquals(subject, credential.pubkey) ? null : 'wrong person';
  }
  if (!isPerson) return hexEquals(subject, expected.roomId) ? null : 'wrong room';
  if (!expected.acceptPerson) return 'person credential where a room credential was expected';
  return hexEquals(subject, credential.pubkey) ? null : 'wrong person';
}

function lifetimeFault(credential: NostrEvent, now: Seconds): string | null {
  const expiry = credentialExpiry(credential);
  if (!Number.isFinite(expiry)) return 'no expiration';
  if (expiry <= now) return 'expired';
  const isPerson = tagValue(credential, 'scope') === 'person';
  return isPerson && expiry - credential.created_at > PERSON_CREDENTIAL_MAX_SECONDS ? 'longer than 30 days' : null;
}

/** A credential whose expiry cannot be read counts as long expired. */
export function credentialExpiry(credential: NostrEvent): number {
  const expiry = Number(tagValue(credential, 'expiration'));
  return Number.isFinite(expiry) ? expiry : Number.NEGATIVE_INFINITY;
}

/** Returns the one of a device's credentials to keep: the one that is valid longer, or of two equal ones the later. */
export function newerCredential(current: NostrEvent, candidate: NostrEvent): NostrEvent {
  const difference =
    credentialExpiry(candidate) - credentialExpiry(current) || candidate.created_at - current.created_at;
  return difference > 0 ? candidate : current;
}
