import { tagValue } from '../../../lib/nostr/event.ts';
import { verifyAuthEvent } from '../../../obrin-login/src/login-proof.ts';
import type { SignerSession } from '../../../obrin-login/src/login-types.ts';
import { checkSignerCapability } from '../../../obrin-login/src/signer-readiness.ts';

/** The name by which signers and their proofs know the boards page. */
export const APP_NAME = 'Plosket';

/** Checks whose boards may open here. Where the signer can't sign or encrypt now, the proof from the sign-in counts, however old it is. */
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
    // checked at its own time: proofs are made to be checked at once
    nowMs: Math.min(nowMs, authEvent.created_at * 1000),
  });
  return proof.valid ? proof.pubkey : null;
}
