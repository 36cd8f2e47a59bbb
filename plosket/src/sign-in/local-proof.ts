import { tagValue } from '../../../lib/nostr/event.ts';
import { verifyAuthEvent } from '../../../obrin-login/src/login-proof.ts';
import type { SignerSession } from '../../../obrin-login/src/login-types.ts';
import { checkSignerCapability } from '../../../obrin-login/src/signer-readiness.ts';

/** By which signers and their proofs know the boards page. */
export const APP_NAME = 'Plosket';

/**
 * Whose boards may open here. Where the signer can't sign or encrypt now, the proof that it gave at the sign-in says so, however long ago
 * that was.
 */
export function localBoardPerson(
  session: SignerSession,
  { nowMs, origin }: { readonly nowMs: number; readonly origin: string },
): string | null {
  const readiness = checkSignerCapability(session, nowMs);
  if (readiness.ready) return readiness.person;
  if (readiness.reason !== 'signing-unavailable' && readiness.reason !== 'encryption-unavailable') return null;
  const { authEvent, pubkey } = session;
  const proof = verifyAuthEvent(authEvent, {
    challenge: tagValue(authEvent, 'challenge') ?? '',
    origin,
    appName: APP_NAME,
    pubkey,
    // as it was then: proofs are made to be checked at once
    nowMs: Math.min(nowMs, authEvent.created_at * 1000),
  });
  return proof.valid ? proof.pubkey : null;
}
