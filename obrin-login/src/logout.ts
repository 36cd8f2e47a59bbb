import type { KeyValueStore } from '../../lib/storage/key-value-store.ts';
import type { SignerSession } from './login-types.ts';
import { clearSessionStorage } from './stored-session.ts';

export async function logout(session: SignerSession | null, storage: KeyValueStore): Promise<void> {
  clearSessionStorage(storage);
  await session?.signer.close();
}
