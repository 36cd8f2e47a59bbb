import { type Clock, pause } from '../../lib/flow/clock.ts';
import { untilAborted } from '../../lib/flow/until-aborted.ts';
import type { NostrEvent, UnsignedEvent } from '../../lib/nostr/event.ts';
import { runInBoundary } from './effect-boundary.ts';
import type { PeerEncryption, Signer } from './signer.ts';

/** What a browser signer extension puts on the page. It is another program's object: nothing that it gives is checked. */
export type Nip07Provider = {
  getPublicKey(): Promise<unknown>;
  signEvent(event: UnsignedEvent): Promise<NostrEvent>;
  readonly nip04?: PeerEncryption;
  readonly nip44?: PeerEncryption;
};

/** The page's global object. */
export type ExtensionHost = { readonly nostr?: unknown };

/** Extensions sleep and wake: these failures pass by themselves, and say nothing about what the person wants. */
const PASSING_FAILURE =
  /request failed|receiving end does not exist|extension context invalidated|message port closed|context invalidated/i;
const WAKING_MS = 250;

export const isPassingFailure = (error: unknown): boolean =>
  PASSING_FAILURE.test(String((error as Partial<Error> | null)?.message ?? error));

export const hasNip07 = (host: ExtensionHost): boolean => findProvider(host) !== null;

export function findProvider({ nostr }: ExtensionHost): Nip07Provider | null {
  const provider = nostr as Partial<Nip07Provider> | null | undefined;
  return typeof provider?.signEvent === 'function' ? (provider as Nip07Provider) : null;
}

/** Asks the extension who the person is. It may show a prompt, which stays open as long as the person likes. */
export async function createNip07Signer(host: ExtensionHost, clock: Clock, signal?: AbortSignal): Promise<Signer> {
  const provider = findProvider(host);
  if (!provider) throw new Error('no-nip07-provider');
  return extensionSigner(provider, await untilAborted(async () => provider.getPublicKey(), signal), clock);
}

/** `answer` is what the extension says the person's key is. */
export function extensionSigner(provider: Nip07Provider, answer: unknown, clock: Clock): Signer {
  if (typeof answer !== 'string' || !/^[0-9a-f]{64}$/i.test(answer)) throw new Error('invalid-pubkey-from-nip07');

  let closed = false;
  const assertOpen = () => {
    if (closed) throw new Error('nip07-signer-closed');
  };

  /** Its operations are read at each call: an extension that restarts replaces them on the same object. */
  const encryptionBy = (name: 'nip04' | 'nip44'): PeerEncryption => {
    const use = (operation: keyof PeerEncryption): PeerEncryption['encrypt'] => {
      return (peer, text, boundary) =>
        runInBoundary(boundary, async () => {
          assertOpen();
          const encryption = provider[name];
          if (!encryption) throw new Error('This extension no longer encrypts.');
          return encryption[operation](peer, text);
        });
    };
    return { encrypt: use('encrypt'), decrypt: use('decrypt') };
  };

  return {
    pubkey: answer.toLowerCase(),
    method: 'nip07',
    capabilities: { canSignEvents: true, hasNip44: Boolean(provider.nip44) },
    providerEffectBoundary: 1,
    async signEvent(event, signal, boundary) {
      const template = copyOf(event);
      let asleep: unknown = null;
      const ask = () =>
        runInBoundary(boundary, async () => {
          assertOpen();
          signal?.throwIfAborted();
          try {
            return await provider.signEvent(copyOf(template));
          } catch (error) {
            if (isPassingFailure(error)) asleep = error;
            throw error;
          }
        });
      return untilAborted(async () => {
        try {
          return await ask();
        } catch (error) {
          // A caller's own boundary may have refused, in whatever words.
          if (asleep === null || error !== asleep) throw error;
        }
        await pause(clock, WAKING_MS);
        return ask();
      }, signal);
    },
    ...(provider.nip04 && { nip04: encryptionBy('nip04') }),
    ...(provider.nip44 && { nip44: encryptionBy('nip44') }),
    async close() {
      closed = true;
    },
  };
}

/** An extension may change what it is handed, and a caller what it handed over. */
const copyOf = ({ kind, created_at, tags, content }: UnsignedEvent): UnsignedEvent => ({
  kind,
  created_at,
  tags: tags.map((tag) => [...tag]),
  content,
});
