import { isXOnlyPubkey } from '../../crypto/nostr-keys.ts';
import { type EventSigner, type NostrEvent, tagValue } from '../../nostr/event.ts';
import { signatureMemory } from '../../nostr/event-verifier.ts';
import { hexEquals } from '../hex.ts';
import { KINDS } from '../kinds.ts';
import { signTerms } from './sign-terms.ts';

/**
 * A room trusts no key because it signed something. It trusts a device's key because a person vouched for it: for one room,
 * or, with a person credential, for all their rooms and boards.
 */
export type CredentialTerms = {
  /** Who vouches. */
  readonly identity: EventSigner;
  readonly devicePubkey: string;
  /** Whole seconds, as `now`. */
  readonly expiresAt: number;
  readonly now: number;
  /** Exactly one of these two. */
  readonly roomId?: string | undefined;
  readonly scope?: 'person' | undefined;
  readonly label?: string | undefined;
  /** The key to which copies for this device are encrypted. */
  readonly seal?: string | undefined;
};

export type ExpectedCredential =
  | { readonly identity: string; readonly now: number }
  | { readonly roomId: string; readonly now: number; readonly acceptPerson?: boolean | undefined };

export type CredentialCheck =
  | { readonly ok: true; readonly participant: string; readonly device: string }
  | { readonly ok: false; readonly reason: string };

export const PERSON_CREDENTIAL_MAX_SECONDS = 30 * 24 * 60 * 60;

/** The credential is sound, but the signer dated it earlier than asked. Ask again with an earlier expiry. */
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

/** Checks the terms, too. The order of the tags is part of the wire. */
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

/** Every message and presence carries its sender's credential, so the same few are asked about again and again. */
const hasValidSignature = signatureMemory(4096);

/** Whoever has checked the credential's signature before can say so with `verify`: it is the dearest part. */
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

function lifetimeFault(credential: NostrEvent, now: number): string | null {
  const expiry = credentialExpiry(credential);
  if (!Number.isFinite(expiry)) return 'no expiration';
  if (expiry <= now) return 'expired';
  const isPerson = tagValue(credential, 'scope') === 'person';
  return isPerson && expiry - credential.created_at > PERSON_CREDENTIAL_MAX_SECONDS ? 'longer than 30 days' : null;
}

/** One that cannot be read counts as long over. */
export function credentialExpiry(credential: NostrEvent): number {
  const expiry = Number(tagValue(credential, 'expiration'));
  return Number.isFinite(expiry) ? expiry : Number.NEGATIVE_INFINITY;
}

/** Which of a device's credentials to keep: the one that lasts longer, then the one made later. */
export function newerCredential(current: NostrEvent, candidate: NostrEvent): NostrEvent {
  const difference =
    credentialExpiry(candidate) - credentialExpiry(current) || candidate.created_at - current.created_at;
  return difference > 0 ? candidate : current;
}
