import type { RelayNeeds } from '../../../lib/nostr/relay-link.ts';
import { awaitExtension } from '../../../obrin-login/src/await-extension.ts';
import { hasSignerAnswer } from '../../../obrin-login/src/callback-address.ts';
import { type LoginStorage, OBRIN_LOGIN_KEYS, readText } from '../../../obrin-login/src/login-storage.ts';
import type { LoginMethod, SignerSession } from '../../../obrin-login/src/login-types.ts';
import { logout } from '../../../obrin-login/src/logout.ts';
import type { ExtensionHost } from '../../../obrin-login/src/nip07-signer.ts';
import { restoreSession } from '../../../obrin-login/src/restore-session.ts';
import { checkSignerCapability } from '../../../obrin-login/src/signer-readiness.ts';
import { clearClientKey } from '../../../obrin-login/src/stored-session.ts';
import { WAYS_WITHOUT_SIGNER_APP } from '../../../obrin-login/src/ways-without-signer-app.ts';
import { signerProblem } from './judge.ts';
import { APP_NAME, localBoardPerson } from './local-proof.ts';

export type SignerAccessNeeds = RelayNeeds & {
  readonly window: Window & ExtensionHost;
  readonly storage: LoginStorage;
  /** Over which signers on other devices answer. */
  readonly relayUrls: readonly string[];
  /** The web application in which people can keep their key, where there is one. */
  readonly signerApp: string | undefined;
  /** Whether the person has boards on this device. */
  hasBoards(person: string): Promise<boolean>;
};

/** How people sign in where no chat page does it. */
export type SignerAccess = {
  /** Null when they gave up. */
  login(): Promise<SignerSession | null>;
  /** Restores the sign-in of the last start. A signer on another device is not asked: until `reach`, its session only says who the person is. */
  restore(): Promise<SignerSession | null>;
  /** Connects with the signer. Null when it doesn't answer now. */
  reach(): Promise<SignerSession | null>;
  logout(session: SignerSession): Promise<void>;
};

/** Ends a sign-in. The message is a sentence for the person. */
export class SignInError extends Error {
  override readonly name = 'SignInError';
}

const METHODS: readonly LoginMethod[] = [
  'local-obrin',
  'remote-obrin',
  'nip07',
  'nostrconnect',
  'bunker',
  'amber',
  'nsec',
];
const WITH_SIGNER_APP = { methods: METHODS, advancedMethods: METHODS.slice(3) };

/** What boards ask of a signer: the proof of the sign-in, its word for this device, the list of boards, and taking such a word back. */
const PERMISSIONS = [21236, 20460, 30819, 5]
  .map((kind) => `sign_event:${kind}`)
  .concat('nip44_encrypt', 'nip44_decrypt');

const DECLINED = 'Your signer declined. You are not signed in.';
const INCOMPLETE = 'Sign-in did not complete. Try again.';
const EXPIRED = 'Your sign-in has expired. Sign in again to open your boards.';

export function createSignerAccess(needs: SignerAccessNeeds): SignerAccess {
  const { window, storage, relayUrls, signerApp, hasBoards, clock, openSocket, random } = needs;
  const relays: RelayNeeds = { clock, openSocket, random };

  /** Throws why a signer is of no use for boards. */
  function check(session: SignerSession): void {
    const readiness = checkSignerCapability(session, clock.nowMs());
    if (!readiness.ready) throw new SignInError(signerProblem(readiness.reason, signerApp !== undefined));
  }

  /** The boards that are here open without a signer. One on another device is only away. */
  async function mayOpenBoards(session: SignerSession): Promise<boolean> {
    const person = localBoardPerson(session, { nowMs: clock.nowMs(), origin: window.location.origin });
    return person !== null && (session.method === 'redirect' || (await hasBoards(person)));
  }

  async function forget(session: SignerSession): Promise<void> {
    await logout(session, storage, session.pubkey);
    await clearClientKey(storage);
  }

  /** The person comes back from their signer, which has put its answer into the address. */
  async function readAnswer(): Promise<SignerSession | null> {
    if (!hasSignerAnswer(window.location)) return null;
    const { handleRedirectCallback } = await import('../../../obrin-login/src/handle-redirect-callback.ts');
    const nowMs = clock.nowMs();
    const back = await handleRedirectCallback({ page: window, storage, nowMs, relays, waitForBunker: true });
    if (back.kind === 'session') return back.session;
    throw new SignInError(back.kind === 'denied' ? DECLINED : INCOMPLETE);
  }

  async function bringBack(): Promise<SignerSession | null> {
    const expiresAt = await readText(storage, OBRIN_LOGIN_KEYS.expiresAt);
    if ((await readText(storage, OBRIN_LOGIN_KEYS.method)) === 'nip07') await awaitExtension(window, clock);
    const session = await restoreSession({ storage, host: window, clock });
    if (!session && expiresAt && Number(expiresAt) < clock.nowMs()) throw new SignInError(EXPIRED);
    return session;
  }

  return {
    async login() {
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
        storage,
        nostrConnectPerms: PERMISSIONS,
        host: window,
        relayUrls,
        openSocket,
        clock,
        random,
        dialog: loginDialog(window.document),
      };
      import('../../../obrin-login/src/global-object.ts').then(
        ({ publishObrin }) => publishObrin(page),
        (error) => console.warn('[obrin-login] The page’s object did not load:', error),
      );
      const session = login({ ...page, check, ...(signerApp ? WITH_SIGNER_APP : WAYS_WITHOUT_SIGNER_APP) });
      return session.catch((error) => {
        throw error instanceof SignInError ? error : new SignInError(INCOMPLETE, { cause: error });
      });
    },

    async restore() {
      const answered = await readAnswer();
      if (answered && checkSignerCapability(answered, clock.nowMs()).ready) return answered;
      const session = answered ?? (await bringBack());
      if (!session || (await mayOpenBoards(session))) return session;
      await forget(session);
      check(session);
      return null;
    },

    reach: () => restoreSession({ storage, host: window, clock, remote: { relays, signInRelay: relayUrls[0] } }),

    logout: forget,
  };
}
