import type { LoginStorage } from './login-storage.ts';
import type { SignerSession } from './login-types.ts';
import { clearSessionStorage } from './stored-session.ts';

/** Forgets the sign-in here and, where the key is in a remote signer, there. */
export async function logout(session: SignerSession | null, storage: LoginStorage): Promise<void> {
  await clearSessionStorage(storage);
  if (!session) return;
  try {
    await session.signer.nip46?.logout();
  } catch {
    // A signer that does not hear of it keeps an entry that nobody uses.
  }
  await session.signer.close();
}
