import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import type { SignerSession } from '../../../obrin-login/src/login-types.ts';
import { logout } from '../../../obrin-login/src/logout.ts';
import { forgetOwnCredentials } from '../room-records/device-records.ts';
import type { Status } from '../shell/status-line.ts';
import type { Account, AccountContext } from './account-context.ts';
import { forgetRememberedAccount, rememberAccount, rememberedAccount } from './remembered-account.ts';
import { shortNpub } from './short-npub.ts';

export type SignInNeeds = {
  readonly account: AccountContext;
  readonly store: KeyValueStore;
  /** Lets the person choose how. Gives null when they gave up. */
  readonly login: () => Promise<SignerSession | null>;
  readonly say: (status: Status) => void;
};

/**
 * Gives the new account, or null when the person gave up or another sign-in is still open. Fails when something must be
 * done first.
 */
export function createSignIn({ account, store, login, say }: SignInNeeds) {
  const checkFree = () => {
    const first = account.firstToDo();
    if (first) throw new Error(`${first} before changing your Nostr account.`);
  };

  return async (): Promise<Account | null> => {
    const signedIn = await account.exclusively(async () => {
      checkFree();
      const before = rememberedAccount(store);
      const session = await login();
      if (!session) return null;
      try {
        // A link from outside may have opened a room meanwhile.
        checkFree();
      } catch (error) {
        await session.signer.close();
        throw error;
      }
      const signerBefore = account.current?.signer;
      await account.replace(session);
      rememberAccount(store, session);
      await signerBefore?.close();
      say({ kind: 'done', text: greeting(session.pubkey, before?.pubkey) });
      return account.current;
    });
    return signedIn ?? null;
  };
}

/** Whoever has two keys may have picked the other one, and would wonder where their rooms are. */
const greeting = (pubkey: string, before = pubkey): string =>
  pubkey === before ? 'Signed in.' : `Signed in as ${shortNpub(pubkey)}. Last time this was ${shortNpub(before)}.`;

export function createSignOut({ account, store, say }: Omit<SignInNeeds, 'login'>) {
  return async (): Promise<void> => {
    await account.exclusively(async () => {
      const first = account.firstToDo();
      if (first) throw new Error(`${first} before signing out.`);

      const before = account.current;
      await account.replace(null);
      // Without these, nobody at this device gets into the rooms as this person.
      forgetOwnCredentials(store);
      forgetRememberedAccount(store);
      await logout(before, store);
      say({ kind: 'done', text: 'Signed out. This forgets this browser’s connection to your signer.' });
    });
  };
}
