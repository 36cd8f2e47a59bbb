import type { Clock } from '../../lib/flow/clock.ts';
import type { KeyValueStore } from '../../lib/storage/key-value-store.ts';
import { createLocalSignerFromNsec } from './local-signer.ts';
import { checkAppName, createLoginAuthEvent } from './login-proof.ts';
import type { LoginDialog, SignerSession } from './login-types.ts';
import { createNip07Signer, type ExtensionHost, hasNip07 } from './nip07-signer.ts';
import type { Signer } from './signer.ts';
import { persistSession } from './stored-session.ts';

export type LoginOptions = {
  /** Shown to the person, and part of the proof. At most 64 characters. */
  readonly appName: string;
  /** Of this page. */
  readonly origin: string;
  readonly storage: KeyValueStore;
  readonly clock: Clock;
  readonly host: ExtensionHost;
  readonly dialog: LoginDialog;
};

/** For each of the two questions to an extension: the person may have to unlock it first. */
const EXTENSION_SECONDS = 120;

/** Lets the person sign in. Gives null when they gave up. */
export async function login(options: LoginOptions): Promise<SignerSession | null> {
  const { appName, storage, clock, host, dialog } = options;
  checkAppName(appName);

  const prove = async (signer: Signer, signal?: AbortSignal): Promise<SignerSession> => {
    try {
      const authEvent = await createLoginAuthEvent(signer, options, signal);
      return { pubkey: signer.pubkey, method: signer.method, signer, authEvent };
    } catch (error) {
      await signer.close();
      throw error;
    }
  };

  const session = await dialog({
    appName,
    hasExtension: hasNip07(host),
    async withExtension(cancelled) {
      const signer = await inTime(clock, cancelled, NO_PUBLIC_KEY, (signal) => createNip07Signer(host, clock, signal));
      return inTime(clock, cancelled, NO_PROOF, (signal) => prove(signer, signal));
    },
    withPastedKey: async (text, password) => prove(createLocalSignerFromNsec(text, password)),
  });

  if (session) {
    try {
      persistSession(session, storage);
    } catch (error) {
      // The person is signed in all the same, and is asked again at the next start.
      console.warn('[obrin-login] This sign-in could not be kept:', error);
    }
  }
  return session;
}

const NO_PUBLIC_KEY = 'nip07-get-public-key-timeout: browser extension did not return a public key';
const NO_PROOF = 'nip07-sign-event-timeout: browser extension did not return a signed login event';

async function inTime<T>(
  clock: Clock,
  cancelled: AbortSignal,
  failure: string,
  ask: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const late = new AbortController();
  const stop = clock.later(
    () => late.abort(new Error(`${failure} within ${EXTENSION_SECONDS}s`)),
    EXTENSION_SECONDS * 1000,
  );
  try {
    return await ask(AbortSignal.any([cancelled, late.signal]));
  } finally {
    stop();
  }
}
