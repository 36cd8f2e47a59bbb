import { SIGNER_APP } from '../../../lib/config/endpoints.ts';
import type { RelayNeeds } from '../../../lib/nostr/relay-link.ts';
import { problemText } from '../../../obrin-login/src/dialog/problem-text.ts';
import type { LoginStorage } from '../../../obrin-login/src/login-storage.ts';
import type { LoginMethod, SignerSession } from '../../../obrin-login/src/login-types.ts';
import type { ExtensionHost } from '../../../obrin-login/src/nip07-signer.ts';
import { APP_NAME } from './persona-connection.ts';
import type { SignerApproval } from './signer-approval.ts';

export type PageLoginNeeds = RelayNeeds & {
  readonly window: Window & ExtensionHost;
  /** Over which signers on other devices answer. */
  relayUrls(): readonly string[];
  readonly approval: SignerApproval;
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

/** Its code loads with the first question: most starts have none. */
export function createPageLogin({ window, relayUrls, approval, openSocket, clock, random }: PageLoginNeeds): PageLogin {
  return async (storage, check) => {
    const [{ login }, { loginDialog }] = await Promise.all([
      import('../../../obrin-login/src/login.ts'),
      import('../../../obrin-login/src/dialog/login-dialog.tsx'),
    ]);
    const { origin, pathname } = window.location;
    return login({
      appName: APP_NAME,
      origin,
      callback: `${origin}${pathname}`,
      signerApp: SIGNER_APP,
      storage,
      check,
      methods: METHODS,
      host: window,
      relayUrls: relayUrls(),
      onauth: approval.ask,
      openSocket,
      clock,
      random,
      dialog: loginDialog(window.document),
    }).catch((error) => {
      // The page shows this to the person, who knows no codes.
      throw new Error(problemText(error), { cause: error });
    });
  };
}
