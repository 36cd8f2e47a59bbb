import { clamp } from '../../lib/clamp.ts';
import { inTime } from '../../lib/flow/until-aborted.ts';
import type { RelayNeeds } from '../../lib/nostr/relay-link.ts';
import { startAndroidSignerLogin } from './android-callback.ts';
import type { PageVisibility } from './approval-wait.ts';
import { type DeviceDescription, isAndroid, isMobileDevice } from './device-kind.ts';
import { createLocalSignerFromNsec } from './local-signer.ts';
import {
  DEFAULT_ADVANCED_METHODS,
  DEFAULT_LOGIN_METHODS,
  leadsToSignerApp,
  readLoginMethod,
  readLoginMethods,
} from './login-methods.ts';
import { checkAppName, createSessionFromSigner, readChallenge } from './login-proof.ts';
import type { LoginStorage } from './login-storage.ts';
import type { LoginDialog, LoginLabels, SignerSession } from './login-types.ts';
import { createNip07Signer, type ExtensionHost, hasNip07 } from './nip07-signer.ts';
import { type RedirectLoginNeeds, startRedirectLogin } from './redirect-callback.ts';
import { remoteSignerLogin } from './remote/remote-signer-login.ts';
import type { NostrConnectStatus } from './remote/remote-types.ts';
import type { Signer } from './signer.ts';
import { loginWithSignerApp } from './signer-app-login.ts';
import { persistSession } from './stored-session.ts';

export type LoginOptions = RelayNeeds & {
  /** Shown to the person and by their signer, and part of the proof. At most 64 characters. */
  readonly appName: string;
  /** Of this page. */
  readonly origin: string;
  readonly storage: LoginStorage;
  /** The page's window. */
  readonly host: ExtensionHost & {
    readonly navigator?: DeviceDescription;
    readonly document?: PageVisibility;
    readonly location?: Pick<Location, 'assign'>;
    readonly window?: RedirectLoginNeeds['host'];
  };
  readonly dialog: LoginDialog;
  /** Where signers on other devices can answer. The first one is the main one. */
  readonly relayUrls: readonly string[];
  /** The origin of the signer web application. Without one, the two ways that lead there are not offered. */
  readonly signerApp?: string | undefined;
  /** This page's own address, to which signers send people back. */
  readonly callback: string;
  /** What a signer that reads our link is asked to allow. */
  readonly nostrConnectPerms?: readonly string[];
  /** Hears how far the pairing with such a signer has come. */
  readonly onNostrConnectStatus?: ((status: NostrConnectStatus) => void) | undefined;

  /** Leaves the page for the signer web application, which sends the person back with its answer. Otherwise a dialog asks. */
  readonly mode?: 'redirect';
  /** For callers who check the proof themselves. 64 hex digits; otherwise fresh ones. */
  readonly challenge?: string | undefined;
  /** For each wait for a signer. */
  readonly timeoutMs?: number | undefined;
  /** The session lasts as long as this page. */
  readonly persist?: false;

  /** The ways offered, in this order, and those of them that wait behind "Advanced". */
  readonly methods?: readonly string[];
  readonly advancedMethods?: readonly string[];
  /** Goes straight to this way, without a choice. */
  readonly preferredMethod?: string;
  readonly labels?: LoginLabels;
  /** Stands above them, in place of the usual words. */
  readonly intro?: string;
  /** Opens the web page on which a remote signer wants the person to approve, once the dialog is gone. */
  readonly onauth?: (url: string) => void;
  /** Throws what speaks against the session. Then it ends, and the sign-in that was kept before stays as it is. */
  readonly check?: (session: SignerSession) => void;
};

/** For each question to a signer: the person may have to unlock it first. */
const WAIT_MS = 120_000;
const SHORTEST_WAIT_MS = 5_000;
const LONGEST_WAIT_MS = 600_000;
const NO_PUBLIC_KEY = 'nip07-get-public-key-timeout: browser extension did not return a public key';
const NO_SIGNER_APP = 'This page knows no signer web application.';
const NO_PROOF = 'nip07-sign-event-timeout: browser extension did not return a signed login event';

/** Lets the person sign in. Gives null when they gave up. */
export async function login(options: LoginOptions): Promise<SignerSession | null> {
  const { appName, storage, clock, host, dialog, labels, intro, preferredMethod, signerApp } = options;
  const challenge = readChallenge(options.challenge);
  checkAppName(appName);
  if (options.mode === 'redirect') {
    if (!host.window) throw new Error('obrin-login: redirect mode requires a browser environment');
    if (!signerApp) throw new Error(NO_SIGNER_APP);
    return startRedirectLogin({ ...options, signerApp, challenge, host: host.window });
  }
  const preferred = preferredMethod === undefined ? undefined : readLoginMethod(preferredMethod);
  if (preferred === null) return null;

  const waitMs = clamp(options.timeoutMs ?? WAIT_MS, SHORTEST_WAIT_MS, LONGEST_WAIT_MS);
  // an approval may take as long as its request counts, unless the caller says otherwise
  const timeoutMs = options.timeoutMs === undefined ? undefined : waitMs;
  const device = host.navigator ?? { userAgent: '' };
  const askExtension = <T>(failure: string, cancelled: AbortSignal, ask: (signal: AbortSignal) => Promise<T>) =>
    inTime(clock, waitMs, `${failure} within ${Math.round(waitMs / 1000)}s`, ask, cancelled);
  const prove = async (signer: Signer, signal?: AbortSignal): Promise<SignerSession> => {
    try {
      return await createSessionFromSigner(signer, options, signal);
    } catch (error) {
      await signer.close();
      throw error;
    }
  };

  const session = await dialog({
    appName,
    clock,
    methods: readLoginMethods(options.methods ?? DEFAULT_LOGIN_METHODS),
    advancedMethods: readLoginMethods(options.advancedMethods ?? DEFAULT_ADVANCED_METHODS),
    ...(preferred && { preferredMethod: preferred }),
    ...(labels && { labels }),
    ...(intro && { intro }),
    mobile: isMobileDevice(device),
    isAvailable(method) {
      if (method === 'nip07') return hasNip07(host);
      if (method === 'amber') return isAndroid(device);
      return signerApp !== undefined || !leadsToSignerApp(method);
    },

    async withExtension(cancelled, onKnown) {
      const signer = await askExtension(NO_PUBLIC_KEY, cancelled, (signal) => createNip07Signer(host, clock, signal));
      onKnown?.();
      return askExtension(NO_PROOF, cancelled, (signal) => prove(signer, signal));
    },
    withPastedKey: async (text, password) => prove(createLocalSignerFromNsec(text, password)),
    ...remoteSignerLogin({ ...options, relays: options, pairingMs: waitMs }),
    prove,
    async withSignerApp(screen) {
      if (!signerApp) throw new Error(NO_SIGNER_APP);
      const page = host.document ?? null;
      return loginWithSignerApp(screen, { ...options, signerApp, relays: options, page, timeoutMs });
    },
    withAndroidSigner: (signal) =>
      startAndroidSignerLogin({ ...options, leaveFor: (address) => host.location?.assign(address) }, signal),
  });

  if (!session) return null;
  try {
    options.check?.(session);
    if (options.persist !== false) await persistSession(session, storage);
  } catch (error) {
    await session.signer.close();
    throw error;
  }
  return session;
}
