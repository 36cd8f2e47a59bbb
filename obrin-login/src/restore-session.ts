import type { Clock } from '../../lib/flow/clock.ts';
import type { KeyValueStore } from '../../lib/storage/key-value-store.ts';
import type { SignerSession } from './login-types.ts';
import { createNip07Signer, type ExtensionHost, hasNip07, isPassingFailure } from './nip07-signer.ts';
import { clearSessionStorage, readStoredSession } from './stored-session.ts';

export type RestoreNeeds = { readonly storage: KeyValueStore; readonly host: ExtensionHost; readonly clock: Clock };

/** Signs in again as at the last start. Gives null when that is not possible now, or no longer at all. */
export async function restoreSession({ storage, host, clock }: RestoreNeeds): Promise<SignerSession | null> {
  const stored = readStoredSession(storage);
  // An extension that is switched off today may be back at the next start.
  if (!stored || !hasNip07(host)) return null;
  try {
    const signer = await createNip07Signer(host, clock);
    if (signer.pubkey === stored.pubkey) return { ...stored, signer };
  } catch (error) {
    // The extension may only be waking up. That must not cost the person the sign-in.
    if (isPassingFailure(error)) return null;
    console.warn('[obrin-login] The extension refused to sign in again:', error);
  }
  clearSessionStorage(storage);
  return null;
}
