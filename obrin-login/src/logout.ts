import type { LoginStorage } from './login-storage.ts';
import type { SignerSession } from './login-types.ts';
import { clearSessionStorage } from './stored-session.ts';

/**
 * Forgets the account's sign-in here and, where the key is in a remote signer, there. The session is null while the signer is
 * away.
 */
export async function logout(session: SignerSession | null, storage: LoginStorage, pubkey: string): Promise<void> {
  await clearSessionStorage(storage, pubkey);
  if (!session) return;
  try {
    await session.signer.nip46?.logout();
  } catch {
    // A signer that does not hear of it keeps an entry that nobody uses.
  }
  await session.signer.close();
}
