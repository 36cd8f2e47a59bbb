import type { RelayNeeds } from '../../../lib/nostr/relay-link.ts';
import { hasSignerAnswer } from '../../../obrin-login/src/callback-address.ts';
import { problemText } from '../../../obrin-login/src/dialog/problem-text.ts';
import type { LoginStorage } from '../../../obrin-login/src/login-storage.ts';
import type { LoginMethod, SignerSession } from '../../../obrin-login/src/login-types.ts';
import type { ExtensionHost } from '../../../obrin-login/src/nip07-signer.ts';
import { WAYS_WITHOUT_SIGNER_APP } from '../../../obrin-login/src/ways-without-signer-app.ts';
import { APP_NAME } from './persona-connection.ts';
import type { SignerApproval } from './signer-approval.ts';

export type PageLoginNeeds = RelayNeeds & {
  readonly window: Window & ExtensionHost;
  /** Over which signers on other devices answer. */
  relayUrls(): readonly string[];
  readonly approval: SignerApproval;
  readonly signerApp: string | undefined;
  /** Knows of a sign-in for which the page was left. */
  readonly storage: LoginStorage;
};

/**
 * Asks the person how to sign in, and leaves in the storage what brings the signer back. Null when they gave up. `check`
 * throws what speaks against the session: then nothing of it is kept.
 */
export type PageLogin = (
  storage: LoginStorage,
  check: (session: SignerSession) => void,
) => Promise<SignerSession | null>;

/** A signer application on Android only says who the person is, and rooms need signatures. */
const METHODS: readonly LoginMethod[] = ['nip07', 'remote-obrin', 'local-obrin', 'bunker', 'nostrconnect', 'nsec'];

const DECLINED = 'Your signer declined. You are not signed in.';
const INCOMPLETE = 'Sign-in did not complete. Try again.';

/** Its code loads with the first question: most starts have none. */
export function createPageLogin(needs: PageLoginNeeds): PageLogin {
  const { window, relayUrls, approval, signerApp, openSocket, clock, random } = needs;

  async function ask(storage: LoginStorage, check: (session: SignerSession) => void): Promise<SignerSession | null> {
    const [{ login }, { loginDialog }] = await Promise.all([
      import('../../../obrin-login/src/login.ts'),
      import('../../../obrin-login/src/dialog/login-dialog.tsx'),
    ]);
    const { origin, pathname } = window.location;
    const page = {
      appName: APP_NAME,
      origin,
      callback: `${origin}${pathname}`,
      signerApp,
      host: window,
      relayUrls: relayUrls(),
      onauth: approval.ask,
      openSocket,
      clock,
      random,
      dialog: loginDialog(window.document),
    };
    if (!window.quendleDesktop) {
      import('../../../obrin-login/src/global-object.ts').then(
        ({ publishObrin }) => publishObrin({ ...page, storage: needs.storage }),
        (error) => console.warn('[obrin-login] The page’s object did not load:', error),
      );
    }
    return login({ ...page, storage, check, ...(signerApp ? { methods: METHODS } : WAYS_WITHOUT_SIGNER_APP) });
  }

  /** The person comes back from their signer, which has put its answer into the address. */
  async function readAnswer(storage: LoginStorage, check: (session: SignerSession) => void): Promise<SignerSession> {
    const { handleRedirectCallback } = await import('../../../obrin-login/src/handle-redirect-callback.ts');
    const outcome = await handleRedirectCallback({
      page: window,
      storage: needs.storage,
      keepIn: storage,
      nowMs: clock.nowMs(),
      relays: { openSocket, clock, random },
      onauth: approval.ask,
      waitForBunker: true,
      check,
    });
    if (outcome.kind !== 'session') throw new Error(outcome.kind === 'denied' ? DECLINED : INCOMPLETE);
    return outcome.session;
  }

  return (storage, check) =>
    (hasSignerAnswer(window.location) ? readAnswer : ask)(storage, check).catch((error) => {
      // The page shows this to the person, who knows no codes.
      throw new Error(problemText(error), { cause: error });
    });
}
