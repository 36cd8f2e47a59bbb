import { isRecord } from '../../lib/check.ts';
import { fromHex, randomBytes, toHex } from '../../lib/crypto/bytes.ts';
import { verifyDigest } from '../../lib/crypto/nostr-keys.ts';
import { type Clock, nowSeconds } from '../../lib/flow/clock.ts';
import { eventId, type NostrEvent, tagValue, type UnsignedEvent } from '../../lib/nostr/event.ts';
import { hexEquals } from '../../lib/room/hex.ts';
import type { SignerSession } from './login-types.ts';
import type { Signer } from './signer.ts';

/**
 * A login proof is an event that is never published. It ties the person's key to a fresh challenge, to the page that asked
 * and to the application's name.
 */
export const LOGIN_PROOF_KIND = 21236;

const LONGEST_APP_NAME = 64;
const LONGEST_AGE_SECONDS = 300;
/** How far another clock may run ahead. */
const AHEAD_SECONDS = 60;

export type ProofExpectation = {
  /** 64 hex digits. */
  readonly challenge: string;
  readonly origin: string;
  readonly appName?: string;
  readonly pubkey?: string;
  readonly nowMs: number;
};

export type ProofError =
  | 'malformed-event'
  | 'wrong-kind'
  | 'invalid-event-id'
  | 'invalid-signature'
  | 'challenge-mismatch'
  | 'origin-mismatch'
  | 'app-mismatch'
  | 'too-old'
  | 'in-the-future'
  | 'pubkey-mismatch';

export type ProofCheck =
  | { readonly valid: true; readonly pubkey: string; readonly createdAt: number }
  | { readonly valid: false; readonly error: ProofError };

export function verifyAuthEvent(value: unknown, expected: ProofExpectation): ProofCheck {
  const event = readProof(value);
  if (!event) return { valid: false, error: 'malformed-event' };
  const error = problemOf(event, expected);
  if (error) return { valid: false, error };
  return { valid: true, pubkey: event.pubkey.toLowerCase(), createdAt: event.created_at };
}

/** Gives the event as it came, or throws with the code of what is wrong with it. */
export function requireValidAuthEvent(event: NostrEvent, expected: ProofExpectation): NostrEvent {
  const check = verifyAuthEvent(event, expected);
  if (!check.valid) throw new Error(`auth-event-invalid:${check.error}`);
  return event;
}

function problemOf(event: NostrEvent, expected: ProofExpectation): ProofError | null {
  if (event.kind !== LOGIN_PROOF_KIND) return 'wrong-kind';
  if (!hexEquals(eventId(event), event.id)) return 'invalid-event-id';
  if (!verifyDigest(event.sig, fromHex(event.id), event.pubkey)) return 'invalid-signature';
  const challenge = tagValue(event, 'challenge');
  if (!isHex(challenge, 64) || !hexEquals(challenge, expected.challenge)) return 'challenge-mismatch';
  if (tagValue(event, 'origin') !== expected.origin) return 'origin-mismatch';
  if (expected.appName !== undefined && tagValue(event, 'app') !== expected.appName) return 'app-mismatch';
  const age = expected.nowMs / 1000 - event.created_at;
  if (age > LONGEST_AGE_SECONDS) return 'too-old';
  if (age < -AHEAD_SECONDS) return 'in-the-future';
  if (expected.pubkey !== undefined && !hexEquals(event.pubkey, expected.pubkey)) return 'pubkey-mismatch';
  return null;
}

/** Signers write hex in either case, which `readEvent` would refuse. */
export function readProof(value: unknown): NostrEvent | null {
  if (!isRecord(value)) return null;
  const { id, pubkey, created_at, kind, tags, content, sig } = value;
  if (!isHex(id, 64) || !isHex(pubkey, 64) || !isHex(sig, 128)) return null;
  if (typeof created_at !== 'number' || typeof content !== 'string' || !Array.isArray(tags)) return null;
  if (!tags.every((tag) => Array.isArray(tag) && tag.every((part) => typeof part === 'string'))) return null;
  return { id, pubkey, created_at, kind: kind as number, tags, content, sig };
}

export const isHex = (value: unknown, length: number): value is string =>
  typeof value === 'string' && value.length === length && /^[0-9a-f]*$/i.test(value);

export type ProofRequest = {
  readonly appName: string;
  /** Of the page that asks. */
  readonly origin: string;
  readonly clock: Clock;
  /** For callers who check the proof themselves. Otherwise it is a fresh one. */
  readonly challenge?: string | undefined;
};

/** Throws before the signer, and so the person, is asked for a proof that nobody would accept. */
export function checkAppName(appName: string): void {
  if (!appName) throw new Error('appName-required');
  if (appName.length > LONGEST_APP_NAME) throw new Error('appName-too-long');
}

/** Throws for a challenge that no signer could put into a proof. */
export function readChallenge(given = toHex(randomBytes(32))): string {
  if (!isHex(given, 64)) throw new Error('challenge-must-be-64-hex');
  return given.toLowerCase();
}

/** What the signer is asked to sign. */
export const proofTemplate = (
  { challenge, origin, appName }: { readonly challenge: string; readonly origin: string; readonly appName: string },
  createdAt: number,
): UnsignedEvent => ({
  kind: LOGIN_PROOF_KIND,
  created_at: createdAt,
  tags: [
    ['challenge', challenge],
    ['origin', origin],
    ['app', appName],
  ],
  content: '',
});

export async function createLoginAuthEvent(
  signer: Signer,
  { appName, origin, clock, challenge: given }: ProofRequest,
  signal?: AbortSignal,
): Promise<NostrEvent> {
  checkAppName(appName);
  const challenge = readChallenge(given);
  // checked below as the page does to which the person signs in. It is never published, so `signAsAccount` has no part in it
  const proof = await signer.signEvent(proofTemplate({ challenge, origin, appName }, nowSeconds(clock)), signal);
  return requireValidAuthEvent(proof, { challenge, origin, appName, pubkey: signer.pubkey, nowMs: clock.nowMs() });
}

/** Signs a person in whose signer is there already. */
export async function createSessionFromSigner(
  signer: Signer,
  request: ProofRequest,
  signal?: AbortSignal,
): Promise<SignerSession> {
  const authEvent = await createLoginAuthEvent(signer, request, signal);
  return { pubkey: signer.pubkey, method: signer.method, signer, authEvent };
}
