import type { Clock } from '../../../lib/flow/clock.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { type ExtensionHost, hasNip07 } from '../../../obrin-login/src/nip07-signer.ts';
import { restoreSession } from '../../../obrin-login/src/restore-session.ts';
import { readStoredSession } from '../../../obrin-login/src/stored-session.ts';
import type { AccountContext } from './account-context.ts';
import { rememberAccount } from './remembered-account.ts';

export type RestoreNeeds = {
  readonly account: AccountContext;
  readonly store: KeyValueStore;
  readonly host: ExtensionHost;
  readonly clock: Clock;
};

/** Extensions put themselves on the page at a time of their own. */
const EXTENSION_PATIENCE_MS = 3000;
const EXTENSION_LOOK_MS = 100;

/** Signs in as at the last start, where that needs no question. It always settles; only what needs the signer waits for it. */
export async function savedSignerRestore(needs: RestoreNeeds): Promise<void> {
  try {
    await restore(needs);
  } catch (error) {
    console.warn('The saved sign-in could not be restored:', error);
  }
}

async function restore({ account, store, host, clock }: RestoreNeeds): Promise<void> {
  if (!readStoredSession(store)) return;
  const signedOut = account.owner();
  await extensionIsThere(host, clock);
  const session = await restoreSession({ storage: store, host, clock });
  if (!session) return;

  const adopted = await account.exclusively(async () => {
    if (!signedOut.current()) return false;
    await account.replace(session);
    rememberAccount(store, session);
    return true;
  });
  // The person was quicker, and signs in by hand.
  if (!adopted) await session.signer.close();
}

async function extensionIsThere(host: ExtensionHost, clock: Clock): Promise<void> {
  const latest = clock.nowMs() + EXTENSION_PATIENCE_MS;
  while (!hasNip07(host) && clock.nowMs() < latest) {
    await new Promise<void>((resolve) => clock.later(resolve, EXTENSION_LOOK_MS));
  }
}
