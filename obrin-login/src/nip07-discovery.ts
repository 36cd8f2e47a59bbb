/*
 * Finds the browser extension, asks it for the public key inside a boundary that the caller
 * supplies, and builds a signer from the answer. The provider's functions are recorded first and
 * compared again before and after the question, so that the key and the signer belong to the same
 * unchanged extension. The pinned variant goes on to bind those recorded functions, and later
 * changes to the provider object no longer reach the signer.
 */
import type { Clock } from '../../lib/flow/clock.ts';
import { runInBoundary, type SignerEffectBoundary } from './effect-boundary.ts';
import { type ExtensionHost, extensionSigner, findProvider, type Nip07Provider } from './nip07-signer.ts';
import type { PeerEncryption, Signer } from './signer.ts';

/**
 * Lets a caller make its own preparations between finding the extension and asking it. `start` calls `prepare`, then `run`, each
 * once, and gives back what `run` gave.
 */
export type Nip07DiscoveryBoundary = {
  readonly discoveryPreflightBoundary: 1;
  start<T>(prepare: () => Promise<void>, run: () => Promise<T>): Promise<T>;
};

type Encryption = 'nip04' | 'nip44';

/** Asks the extension who the person is, inside the boundary. It must stay the same until it has answered. */
export async function discoverNip07Signer(
  host: ExtensionHost,
  clock: Clock,
  boundary: SignerEffectBoundary | Nip07DiscoveryBoundary,
): Promise<Signer> {
  const { provider, pubkey } = await discover(host, boundary);
  return extensionSigner(provider, pubkey, clock);
}

/** The same for a signer of which nothing can be changed later, neither by the page nor by the extension. */
export async function discoverPinnedNip07Signer(
  host: ExtensionHost,
  clock: Clock,
  boundary: Nip07DiscoveryBoundary,
): Promise<Signer> {
  const { provider, parts, pubkey } = await discover(host, boundary);
  const signer = extensionSigner(pinned(provider, parts), pubkey, clock);
  // Freezing is shallow, so the nested objects are frozen one by one before the signer itself.
  // `Object.freeze` lets undefined through, which covers an encryption that the extension lacks.
  for (const part of [signer.capabilities, signer.nip04, signer.nip44]) Object.freeze(part);
  return Object.freeze({ ...signer, pinnedProviderCalls: 1 as const });
}

/** What the extension offers, each under its name. */
type Parts = ReturnType<typeof partsOf>;

/**
 * The nested functions are listed as well: replacing `nip44.encrypt` leaves `nip44` the same
 * object, and only `nip44Encrypt` would show it.
 */
const partsOf = ({ getPublicKey, signEvent, nip04, nip44 }: Nip07Provider) => ({
  getPublicKey,
  signEvent,
  nip04,
  nip04Encrypt: nip04?.encrypt,
  nip04Decrypt: nip04?.decrypt,
  nip44,
  nip44Encrypt: nip44?.encrypt,
  nip44Decrypt: nip44?.decrypt,
});

async function discover(host: ExtensionHost, boundary: SignerEffectBoundary | Nip07DiscoveryBoundary) {
  const provider = findProvider(host);
  if (!provider) throw new Error('no-nip07-provider');
  const parts = partsOf(provider);
  // Compares by identity. A provider that builds a new `nip44` object at each read therefore
  // counts as changed, as does one without a `getPublicKey` function.
  const checkUnchanged = () => {
    const now = host.nostr === provider && typeof parts.getPublicKey === 'function' ? partsOf(provider) : null;
    if (!now || Object.entries(parts).some(([name, part]) => now[name as keyof Parts] !== part)) {
      throw new Error('nip07-discovery-provider-changed');
    }
  };
  const ask = async () => parts.getPublicKey.call(provider);

  const pubkey =
    'discoveryPreflightBoundary' in boundary
      ? await askPrepared(boundary, checkUnchanged, ask)
      : await runInBoundary(boundary, async () => {
          // Checked inside the boundary, right before the question, since time may pass before the
          // boundary runs this.
          checkUnchanged();
          return ask();
        });
  checkUnchanged();
  return { provider, parts, pubkey };
}

async function askPrepared(
  boundary: Nip07DiscoveryBoundary,
  checkUnchanged: () => void,
  ask: () => Promise<unknown>,
): Promise<unknown> {
  if (boundary.discoveryPreflightBoundary !== 1 || typeof boundary.start !== 'function') {
    throw new Error('invalid-nip07-discovery-boundary');
  }
  // These three flags hold the boundary to its order: `prepare` once, then `run`, and neither
  // after the attempt has ended. A `prepare` that throws leaves `isBegun` set and `isPrepared`
  // unset, so it can neither be repeated nor skipped.
  let isBegun = false;
  let isPrepared = false;
  let isSettled = false;
  const prepare = async () => {
    if (isBegun || isSettled) throw new Error('nip07-discovery-already-prepared-or-settled');
    isBegun = true;
    checkUnchanged();
    isPrepared = true;
  };
  const start = <T>(run: () => Promise<T>): Promise<T> =>
    boundary.start(prepare, async () => {
      if (!isPrepared || isSettled) throw new Error('nip07-discovery-not-prepared');
      return run();
    });
  try {
    return await runInBoundary({ start }, async () => {
      // The caller's own preparations lie between the check in `prepare` and this one, and may
      // have taken a while.
      checkUnchanged();
      return ask();
    });
  } finally {
    isSettled = true;
  }
}

/** An extension that always does what it does now. */
function pinned(provider: Nip07Provider, parts: Parts): Nip07Provider {
  const encryption = (name: Encryption): PeerEncryption | undefined => {
    // The functions are bound to `nip04` or `nip44`, not to the provider, because that is the
    // object they are normally called on. An encryption that is present but lacks one of its two
    // functions makes `bound` throw.
    const [holder, encrypt, decrypt] = [parts[name], parts[`${name}Encrypt`], parts[`${name}Decrypt`]];
    if (!holder) return undefined;
    return { encrypt: bound(encrypt, holder), decrypt: bound(decrypt, holder) };
  };
  const [nip04, nip44] = [encryption('nip04'), encryption('nip44')];
  return {
    getPublicKey: bound(parts.getPublicKey, provider),
    signEvent: bound(parts.signEvent, provider),
    ...(nip04 && { nip04 }),
    ...(nip44 && { nip44 }),
  };
}

function bound<T extends (...given: never[]) => unknown>(operation: T | undefined, holder: object): T {
  if (typeof operation !== 'function') throw new Error('invalid-nip07-provider-callables');
  return operation.bind(holder) as T;
}
