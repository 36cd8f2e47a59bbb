import type { RelayNeeds } from '../../../lib/nostr/relay-link.ts';
import { awaitExtension } from '../../../obrin-login/src/await-extension.ts';
import type { LoginStorage } from '../../../obrin-login/src/login-storage.ts';
import type { SignerSession } from '../../../obrin-login/src/login-types.ts';
import type { ExtensionHost } from '../../../obrin-login/src/nip07-signer.ts';
import { restoreSession } from '../../../obrin-login/src/restore-session.ts';
import { readStoredSession } from '../../../obrin-login/src/stored-session.ts';

export type RestoreNeeds = {
  readonly host: ExtensionHost;
  readonly relays: RelayNeeds;
  /** Where signers on other devices find this program as well, whatever their link says. */
  readonly signInRelay?: string | undefined;
  /** Opens the web page on which the signer wants the person to approve. */
  readonly onauth?: (url: string) => void;
};

/**
 * Signs in as the storage says, where that needs no question. Null also for a signer that can only say who the person is,
 * and for one of somebody else than `whose`: a key that was pasted later is not kept there.
 */
export async function restoreSavedSigner(
  storage: LoginStorage,
  whose: string | null,
  needs: RestoreNeeds,
): Promise<SignerSession | null> {
  const { host, relays, signInRelay, onauth } = needs;
  const { clock } = relays;
  const stored = await readStoredSession(storage, clock.nowMs());
  if (!stored || (whose !== null && stored.pubkey !== whose)) return null;
  if (stored.method === 'nip07') await awaitExtension(host, clock);
  const session = await restoreSession({ storage, host, clock, remote: { relays, onauth, signInRelay } });
  if (!session || session.signer.capabilities.canSignEvents) return session;
  await session.signer.close();
  return null;
}
