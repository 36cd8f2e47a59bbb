import { createAuthOnlySigner } from './auth-only-signer.ts';
import type { SignerSession } from './login-types.ts';
import { hasNip07 } from './nip07-signer.ts';
import { OtherKeyError } from './other-key-error.ts';
import { type RestoreNeeds, restoreSession } from './restore-session.ts';
import { readStoredSession } from './stored-session.ts';

/**
 * Signs in again for a script that is no part of the page. Such a script has no screen that waits for an extension: while that is
 * away, the session only says who the person is. A signer that speaks for another account gives no session, and an error where the
 * script's storage must keep the sign-in.
 */
export async function restoreForCaller(needs: RestoreNeeds, isRequired: boolean): Promise<SignerSession | null> {
  const { storage, host, clock } = needs;
  const stored = await readStoredSession(storage, clock.nowMs());
  if (stored?.method === 'nip07' && !hasNip07(host)) {
    const { pubkey, authEvent } = stored;
    return { pubkey, method: 'redirect', signer: createAuthOnlySigner(pubkey), authEvent };
  }
  try {
    return await restoreSession(needs);
  } catch (error) {
    if (!(error instanceof OtherKeyError)) throw error;
    if (isRequired && stored?.method === 'bunker') throw new Error('required-storage-restored-signer-mismatch');
    return null;
  }
}
