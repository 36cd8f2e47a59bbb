import type { Clock } from '../../lib/flow/clock.ts';
import { createAuthOnlySigner } from './auth-only-signer.ts';
import type { LoginStorage } from './login-storage.ts';
import type { SignerSession } from './login-types.ts';
import { createNip07Signer, type ExtensionHost, hasNip07, isPassingFailure } from './nip07-signer.ts';
import { OtherKeyError } from './other-key-error.ts';
import { type RemoteRestoreNeeds, restoreRemoteSigner } from './remote/restore-remote-signer.ts';
import { clearSessionStorage, readStoredSession, type StoredSession } from './stored-session.ts';

export type RestoreNeeds = {
  readonly storage: LoginStorage;
  readonly host: ExtensionHost;
  readonly clock: Clock;
  /** How remote signers are reached. Without it such a session comes back unable to sign. */
  readonly remote?: RemoteRestoreNeeds | undefined;
};

/**
 * Signs in again as at the last start. Gives null when that is not possible now, or no longer at all. Fails with an
 * `OtherKeyError` when the signer speaks for another account.
 */
export async function restoreSession(needs: RestoreNeeds): Promise<SignerSession | null> {
  const { storage, clock, remote } = needs;
  const stored = await readStoredSession(storage, clock.nowMs());
  if (!stored) return null;
  if (stored.method === 'nip07') return restoreExtension(stored, needs);
  if (stored.method === 'bunker' && remote) return restoreRemoteSigner(stored, storage, remote);
  const { pubkey, authEvent, expiresAt, displayName } = stored;
  const method = stored.method === 'bunker' ? 'redirect' : stored.method;
  return { pubkey, method, signer: createAuthOnlySigner(pubkey), authEvent, expiresAt, displayName };
}

async function restoreExtension(
  { pubkey, authEvent, expiresAt, displayName }: StoredSession,
  { storage, host, clock }: RestoreNeeds,
): Promise<SignerSession | null> {
  // An extension that is switched off today may be back at the next start.
  if (!hasNip07(host)) return null;
  try {
    const signer = await createNip07Signer(host, clock);
    if (signer.pubkey === pubkey) return { pubkey, method: 'nip07', signer, authEvent, expiresAt, displayName };
  } catch (error) {
    // The extension may only be waking up. That must not cost the person the sign-in.
    if (isPassingFailure(error)) return null;
    console.warn('[obrin-login] The extension refused to sign in again:', error);
    await clearSessionStorage(storage, pubkey);
    return null;
  }
  await clearSessionStorage(storage, pubkey);
  throw new OtherKeyError();
}
