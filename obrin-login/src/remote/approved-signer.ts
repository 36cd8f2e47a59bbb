import type { RelayNeeds } from '../../../lib/nostr/relay-link.ts';
import type { RemoteConnection, Signer } from '../signer.ts';
import { createBunkerSigner } from './bunker-signer.ts';

export type ConnectionNeeds = {
  readonly relays: RelayNeeds;
  /** Opens the web page on which the signer wants the person to approve. */
  readonly onauth?: ((url: string) => void) | undefined;
  readonly connect?: typeof createBunkerSigner;
};

/** What the log says when the signer does not come. */
export type ConnectionProblems = { readonly otherKey: string; readonly failure: string };

const CONNECT_MS = 8_000;

/**
 * Connects the signer whose link came with the person's approval. Null when it does not answer in time, or speaks for somebody
 * else; fails only when nobody waits for it any more.
 */
export async function connectApprovedSigner(
  { pubkey, bunkerUri, clientSecretKey }: RemoteConnection & { readonly pubkey: string },
  { relays, onauth, connect = createBunkerSigner }: ConnectionNeeds,
  signal: AbortSignal,
  problems: ConnectionProblems,
): Promise<Signer | null> {
  try {
    const signer = await connect(bunkerUri, { clientSecretKey, relays, signal, onauth, timeoutMs: CONNECT_MS });
    if (signer.pubkey === pubkey) return signer;
    console.warn(problems.otherKey, { connected: signer.pubkey, expected: pubkey });
    await signer.close();
  } catch (error) {
    signal.throwIfAborted();
    console.warn(problems.failure, error);
  }
  return null;
}
