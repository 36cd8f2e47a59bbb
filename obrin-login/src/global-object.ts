/*
 * Puts the sign-in's operations on the page's `Obrin` object, for scripts that know only that
 * global. Each operation translates between the caller's names and shapes and the internal ones:
 * options are filled up from the page's defaults, a caller's storage is wrapped as a
 * `LoginStorage`, and signers and sessions are converted on their way in and out. The work itself
 * is done by the imported functions. Flags beside the operations tell callers which promises hold,
 * and they lapse when an operation they cover is replaced.
 */
import { verifiedSymbol } from 'nostr-tools/core';
import { newSecretKey } from '../../lib/crypto/nostr-keys.ts';
import type { Clock } from '../../lib/flow/clock.ts';
import type { VerifyAgeOptions } from './age/verify-age.tsx';
import type { RelayApproval } from './approval-answer.ts';
import { waitForAuthResponse } from './approval-wait.ts';
import { type CallerSession, type CallerSigner, forCaller, fromCaller, sessionForCaller } from './caller-signer.ts';
import type { SignerEffectBoundary } from './effect-boundary.ts';
import { createGuardedSession, signAuthInBoundary } from './guarded-proof.ts';
import { handleRedirectCallback } from './handle-redirect-callback.ts';
import { createLocalSignerFromNsec } from './local-signer.ts';
import { type LoginOptions, login } from './login.ts';
import { createLoginAuthEvent, createSessionFromSigner, type ProofRequest } from './login-proof.ts';
import { type LoginStorage, OBRIN_LOGIN_KEYS, readText } from './login-storage.ts';
import type { SignerSession } from './login-types.ts';
import { logout } from './logout.ts';
import { discoverNip07Signer, discoverPinnedNip07Signer, type Nip07DiscoveryBoundary } from './nip07-discovery.ts';
import { createNip07Signer, type ExtensionHost, hasNip07 } from './nip07-signer.ts';
import { handleCallback } from './popup-callback.ts';
import { createBunkerSigner, createBunkerSignerFromNostrConnect } from './remote/bunker-signer.ts';
import type { RemoteSignerOptions } from './remote/remote-types.ts';
import {
  buildBunkerUriFromNostrConnectUri,
  buildNostrConnectUri,
  isBunkerUri,
  isNostrConnectUri,
  type PairingInvitation,
} from './remote/signer-links.ts';
import { type AtomicStorage, requiredLoginStorage, withoutUnkept } from './required-storage.ts';
import { restoreForCaller } from './restore-for-caller.ts';
import type { Signer } from './signer.ts';
import { clearClientKey } from './stored-session.ts';

/** What the page's own sign-in is made with. It counts wherever a caller names nothing else. */
export type PageDefaults = Omit<LoginOptions, 'host'> & { readonly host: Window & ExtensionHost };

/** A caller's own storage. One that is `required` takes a sign-in whole, or fails it. */
type CallerStorage = {
  /**
   * Each of the three may answer at once or with a promise. A required storage must offer the
   * atomic operations as well.
   */
  getItem(key: string): string | null | Promise<string | null>;
  setItem(key: string, text: string): void | Promise<void>;
  removeItem(key: string): void | Promise<void>;
} & ({ readonly required?: false } | ({ readonly required: true } & AtomicStorage));

type WithStorage = { readonly storage?: CallerStorage };

type CallerLoginOptions = WithStorage &
  Pick<LoginOptions, 'appName' | 'mode' | 'challenge' | 'methods' | 'advancedMethods' | 'preferredMethod' | 'persist'> &
  Pick<LoginOptions, 'nostrConnectPerms' | 'onNostrConnectStatus'> & {
    /** The main one. */
    readonly relayUrl?: string;
    /**
     * Replaces the page's relays. `relayUrl` is put in front of whichever list counts.
     */
    readonly relayUrls?: readonly string[];
    readonly obrinAppOrigin?: string;
    readonly redirectCallback?: string;
    /** In milliseconds. */
    readonly timeout?: number;
  };

type CallerProofRequest = Pick<ProofRequest, 'appName' | 'challenge'> & {
  /**
   * The page's origin when left out.
   */
  readonly origin?: string;
  readonly boundary?: SignerEffectBoundary;
};

/**
 * `relays` and `signal` are missing on purpose: `remoteOptions` fills in the page's connection and
 * the caller's `abortSignal`.
 */
type CallerRemoteOptions = Partial<Omit<RemoteSignerOptions, 'relays' | 'signal'>> & {
  readonly uri: string;
  readonly abortSignal?: AbortSignal;
};

type CallerInvitation = Omit<PairingInvitation, 'clientPubkey' | 'relays'> & {
  readonly clientPubkeyHex: string;
  readonly relayUrl?: string;
  /** Count before the single one. */
  readonly relayUrls?: readonly string[];
};

type CallerApprovalWait = {
  readonly requestId: string;
  /**
   * Reaches the wait as `sessionKey`.
   */
  readonly sessionPrivKey: Uint8Array;
  readonly relayUrl: string;
  readonly expectedOrigin: string;
  /** In seconds. */
  readonly issuedAt?: number;
  /**
   * In milliseconds, unlike the moments before and after it.
   */
  readonly timeout?: number;
  /** In seconds. */
  readonly since?: number;
  readonly abortSignal?: AbortSignal;
};

type CallerRestoreOptions = WithStorage &
  Pick<LoginOptions, 'onNostrConnectStatus'> & { readonly reconnectBunker?: boolean };

/** Puts the sign-in on the page as `Obrin`, for scripts that are no part of it. What stands there under that name stays. */
export function publishObrin(page: PageDefaults): void {
  const host = page.host as { Obrin?: Record<string, unknown> };
  // Kept apart from the published object, so that the flags can compare what stands there later
  // with what was put there.
  const operations = operationsFor(page);
  // Assigns into the object that is already there. Fields of other names survive, those of the
  // same name are overwritten, and scripts that hold the object see the operations too.
  const published = Object.assign(host.Obrin ?? {}, operations) as Record<string, unknown>;
  host.Obrin = published;

  // callers rely on what these promise, which nobody can for an operation that was replaced
  const flags: Readonly<Record<string, readonly (keyof typeof operations)[]>> = {
    HEADLESS_PROVIDER_EFFECT_BOUNDARY: ['createNip07Signer', 'createLoginAuthEvent', 'createSessionFromSigner'],
    HEADLESS_NIP07_DISCOVERY_BOUNDARY: ['createNip07SignerWithDiscoveryBoundary'],
    HEADLESS_NIP07_PINNED_PROVIDER_CALLS: ['createPinnedNip07SignerWithDiscoveryBoundary'],
  };
  for (const [flag, names] of Object.entries(flags)) {
    // The empty setter makes an assignment do nothing, where a getter alone would throw in strict
    // code. `configurable` lets a second publish on the same object define the flag again.
    Object.defineProperty(published, flag, {
      configurable: true,
      // Compared at each reading, so a replacement made long after publishing counts. With
      // `createNip07Signer` replaced, the first flag reads undefined while the other two still
      // read 1.
      get: () => (names.every((name) => published[name] === operations[name]) ? 1 : undefined),
      set() {},
    });
  }
}

/**
 * The operations close over `page` and use no `this`, so a script may take one off the object and
 * call it alone.
 */
function operationsFor(page: PageDefaults) {
  const { host, clock, openSocket, random, onauth } = page;
  const relays = { clock, openSocket, random };
  // Chosen anew for each call. A caller who signs in with a storage of its own has to name it
  // again to restore or log out, or the page's storage is used.
  const storageOf = ({ storage }: WithStorage): LoginStorage => (storage ? loginStorage(storage, clock) : page.storage);
  // Leaves out `boundary`, which is no part of the proof; the operations that accept one read it
  // from the options themselves.
  const proofRequest = ({ appName, challenge, origin = page.origin }: CallerProofRequest): ProofRequest => ({
    appName,
    challenge,
    origin,
    clock,
  });
  // The default runs at each call, so two connections without a given key get different client
  // keys.
  const remoteOptions = ({ clientSecretKey = newSecretKey(), abortSignal, ...options }: CallerRemoteOptions) => ({
    ...options,
    clientSecretKey,
    signal: abortSignal,
    relays,
  });

  const given = (signer: Signer) => forCaller(signer, clock);
  // Null, for a login given up or nothing to restore, passes through unchanged.
  const orNull = (session: SignerSession | null) => session && sessionForCaller(session, clock);

  return {
    async login(options: CallerLoginOptions): Promise<CallerSession | null> {
      // Takes out the fields that have another name inside. The rest is laid over the page's
      // defaults, so what the caller names wins. With `relayUrl` a and `relayUrls` b and c the
      // login gets a, b, c; with a alone it gets a and then the page's relays.
      const { relayUrl, relayUrls = page.relayUrls, obrinAppOrigin, redirectCallback, timeout, ...others } = options;
      const wanted: LoginOptions = {
        ...page,
        ...others,
        storage: storageOf(options),
        relayUrls: relayUrl ? [relayUrl, ...relayUrls] : relayUrls,
        signerApp: obrinAppOrigin ?? page.signerApp,
        callback: redirectCallback ?? page.callback,
        timeoutMs: timeout,
      };
      // A required storage must keep the whole sign-in, so methods that cannot be kept are dropped
      // or refused before `login` begins.
      return orNull(await login(options.storage?.required ? withoutUnkept(wanted) : wanted));
    },
    // The boundary decides the path: with one, the signer is watched for changes and each use of
    // the key is reported.
    createLoginAuthEvent: (signer: CallerSigner, options: CallerProofRequest) =>
      options.boundary
        ? signAuthInBoundary(fromCaller(signer), proofRequest(options), options.boundary)
        : createLoginAuthEvent(fromCaller(signer), proofRequest(options)),
    async createSessionFromSigner(signer: CallerSigner, options: CallerProofRequest): Promise<CallerSession> {
      const { boundary } = options;
      // `signer` comes last in both results, to put the caller's own object in place of the
      // converted one.
      if (!boundary) return { ...(await createSessionFromSigner(fromCaller(signer), proofRequest(options))), signer };
      // Spreading makes a new object that is not frozen, even though the guarded session was, so
      // it is frozen again.
      return Object.freeze({
        ...(await createGuardedSession(fromCaller(signer), proofRequest(options), boundary)),
        signer,
      });
    },
    async restoreSession(options: CallerRestoreOptions = {}): Promise<CallerSession | null> {
      const { reconnectBunker = true, onNostrConnectStatus: onStatus } = options;
      // Without `remote` there is nothing to reach a remote signer with, which is how
      // `reconnectBunker: false` takes effect.
      const remote = reconnectBunker ? { relays, onauth, onStatus } : undefined;
      const needs = { storage: storageOf(options), host, clock, remote };
      return orNull(await restoreForCaller(needs, options.storage?.required === true));
    },
    async logout(
      session: CallerSession | null = null,
      options: WithStorage & { readonly clearPersistentClientKey?: boolean } = {},
    ): Promise<void> {
      const storage = storageOf(options);
      // Without a session the storage tells who is signed in. If it names nobody either, the
      // logout itself is skipped.
      const pubkey = session?.pubkey ?? (await readText(storage, OBRIN_LOGIN_KEYS.pubkey));
      if (pubkey) await logout(session && { ...session, signer: fromCaller(session.signer) }, storage, pubkey);
      // Stands outside the check for a key, so the client key can be cleared when nobody is signed
      // in.
      if (options.clearPersistentClientKey) await clearClientKey(storage);
    },

    handleCallback: (options?: Parameters<typeof handleCallback>[1]) => handleCallback(host, options),
    // A required storage implies waiting for the remote signer, even when the caller did not ask
    // for it. Only an outcome of kind 'session' holds something to convert; the others go out as
    // they are.
    async handleRedirectCallback(options: WithStorage & { readonly waitForBunker?: boolean } = {}) {
      const outcome = await handleRedirectCallback({
        page: host,
        storage: storageOf(options),
        nowMs: clock.nowMs(),
        relays,
        onauth,
        waitForBunker: options.waitForBunker === true || options.storage?.required === true,
      });
      return outcome.kind === 'session' ? { ...outcome, session: sessionForCaller(outcome.session, clock) } : outcome;
    },

    hasNip07: () => hasNip07(host),
    // The boundary is optional here, while the two operations that follow always go through
    // discovery with one.
    createNip07Signer: async (boundary?: SignerEffectBoundary) =>
      given(await (boundary ? discoverNip07Signer(host, clock, boundary) : createNip07Signer(host, clock))),
    createNip07SignerWithDiscoveryBoundary: async (boundary: Nip07DiscoveryBoundary) =>
      given(await discoverNip07Signer(host, clock, boundary)),
    createPinnedNip07SignerWithDiscoveryBoundary: async (boundary: Nip07DiscoveryBoundary) =>
      given(await discoverPinnedNip07Signer(host, clock, boundary)),
    // Not async like its neighbours: an error while reading the text is thrown at once, not given
    // as a rejected promise.
    createLocalSignerFromNsec: (text: string, password?: string) => given(createLocalSignerFromNsec(text, password)),
    generateSecretKey: newSecretKey,
    /** With it the Nostr toolkit marks events whose signature it has checked. Those that come from here are not marked. */
    OBRIN_VERIFIED_EVENT_SYMBOL: verifiedSymbol,

    createBunkerSigner: async (options: CallerRemoteOptions) =>
      given(await createBunkerSigner(options.uri, remoteOptions(options))),
    createBunkerSignerFromNostrConnect: async (options: CallerRemoteOptions) =>
      given(await createBunkerSignerFromNostrConnect(options.uri, remoteOptions(options))),
    // Here a list replaces the single relay, where `login` joins the two. `relayUrl` r alone
    // becomes a list of just r.
    buildNostrConnectUri: ({ clientPubkeyHex, relayUrl = '', relayUrls = [relayUrl], ...others }: CallerInvitation) =>
      buildNostrConnectUri({ ...others, clientPubkey: clientPubkeyHex, relays: relayUrls }),
    buildBunkerUriFromNostrConnectUri,
    isBunkerUri: (text: string) => isBunkerUri(text.trim()),
    isNostrConnectUri: (text: string) => isNostrConnectUri(text.trim()),
    // Trims as the two checks above do, so a link pasted with spaces or a line break around it is
    // still recognised.
    isSupportedPairingUri: (text: string) => isBunkerUri(text.trim()) || isNostrConnectUri(text.trim()),

    // Without an `abortSignal` the wait gets a signal that nobody can abort, and ends by its other
    // conditions.
    waitForAuthResponse: (wait: CallerApprovalWait): Promise<RelayApproval> =>
      waitForAuthResponse(
        {
          requestId: wait.requestId,
          sessionKey: wait.sessionPrivKey,
          relayUrl: wait.relayUrl,
          origin: wait.expectedOrigin,
          issuedAt: wait.issuedAt,
          since: wait.since,
          timeoutMs: wait.timeout,
          signal: wait.abortSignal ?? new AbortController().signal,
        },
        { openSocket, clock, page: host.document },
      ),
    async verifyAge(range: string, options: VerifyAgeOptions = {}) {
      // Loaded at the first call, so a page that never checks an age does not run this module.
      const { verifyAge } = await import('./age/verify-age.tsx');
      // the signer application also tells whose word on somebody's age counts
      const defaults = { relayUrl: page.relayUrls[0] ?? '', verifierCheckUrl: page.signerApp };
      return verifyAge(range, options, { document: host.document, clock, load: fetch, defaults });
    },
  };
}

/**
 * An ordinary storage needs only its method names mapped. The calls go through `storage` itself,
 * so methods that rely on `this` keep working.
 */
const loginStorage = (storage: CallerStorage, clock: Clock): LoginStorage =>
  storage.required
    ? requiredLoginStorage(storage, clock)
    : {
        get: (key) => storage.getItem(key),
        set: (key, text) => storage.setItem(key, text),
        remove: (key) => storage.removeItem(key),
      };
