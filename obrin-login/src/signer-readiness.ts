/*
 * Decides whether a session may be used for signing and encrypting at a given moment, and names
 * the first obstacle if not. It only reads what session and signer say of themselves and asks the
 * signer nothing.
 */
import { isHexKey } from '../../lib/check.ts';
import type { SignerSession } from './login-types.ts';
import type { Signer } from './signer.ts';

export type SignerReadiness =
  | { readonly ready: true; readonly signer: Signer; readonly person: string }
  | { readonly ready: false; readonly reason: NotReady };

export type NotReady =
  'signed-out' | 'identity-mismatch' | 'expired' | 'signing-unavailable' | 'encryption-unavailable';

/** Whether a sign-in can be used now for work that signs and encrypts. */
export function checkSignerCapability(session: SignerSession | null, nowMs: number): SignerReadiness {
  const reason = session ? reasonAgainst(session, nowMs) : 'signed-out';
  return session && !reason
    ? { ready: true, signer: session.signer, person: session.pubkey }
    : { ready: false, reason: reason ?? 'signed-out' };
}

function reasonAgainst({ pubkey, signer, expiresAt }: SignerSession, nowMs: number): NotReady | null {
  const { canSignEvents, hasNip44 } = signer.capabilities;
  // Comes first, so a session with the wrong key is reported as such even when it has also
  // expired.
  if (!isHexKey(pubkey) || signer.pubkey !== pubkey) return 'identity-mismatch';
  // An end equal to `nowMs` is already over; a session without one does not expire.
  if (!Number.isFinite(nowMs) || (expiresAt !== undefined && !(Number.isFinite(expiresAt) && expiresAt > nowMs))) {
    return 'expired';
  }
  if (!canSignEvents) return 'signing-unavailable';
  return hasNip44 && signer.nip44 ? null : 'encryption-unavailable';
}
