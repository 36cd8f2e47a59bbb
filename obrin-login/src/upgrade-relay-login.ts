import { wipe } from '../../lib/crypto/bytes.ts';
import type { RelayNeeds } from '../../lib/nostr/relay-link.ts';
import type { RelayApproval } from './approval-answer.ts';
import { createAuthOnlySigner } from './auth-only-signer.ts';
import type { LoginStorage } from './login-storage.ts';
import type { SignerSession } from './login-types.ts';
import { createBunkerSigner } from './remote/bunker-signer.ts';
import { loadOrCreateClientKey } from './stored-session.ts';

export type UpgradeNeeds = {
  readonly storage: LoginStorage;
  readonly relays: RelayNeeds;
  /** Opens the web page on which the signer wants the person to approve. */
  readonly onauth?: ((url: string) => void) | undefined;
  readonly connect?: typeof createBunkerSigner;
};

const CONNECT_MS = 8_000;

/**
 * An approval proves who the person is. To sign, their signer has to be connected as well, by the link that may come with the
 * approval. Without it the session stays one that cannot sign.
 */
export async function upgradeRelayLogin(
  { pubkey, authEvent, displayName, bunkerUri }: RelayApproval,
  { storage, relays, onauth, connect = createBunkerSigner }: UpgradeNeeds,
  signal: AbortSignal,
): Promise<SignerSession> {
  const approved = { pubkey, authEvent, displayName };
  const authOnly: SignerSession = { ...approved, method: 'redirect', signer: createAuthOnlySigner(pubkey) };
  if (!bunkerUri) {
    console.warn(
      '[obrin-login] Obrin relay login carried no bunkerUri — auth-only ephemeral (cannot sign). ' +
        'The signer device must have its NIP-46 server enabled to hand back a bunker:// URI.',
    );
    return authOnly;
  }

  const clientSecretKey = await loadOrCreateClientKey(storage);
  try {
    signal.throwIfAborted();
    const signer = await connect(bunkerUri, { clientSecretKey, relays, signal, onauth, timeoutMs: CONNECT_MS });
    if (signer.pubkey === pubkey) return { ...approved, method: 'bunker', signer };
    console.warn('[obrin-login] Obrin relay upgrade: bunker pubkey mismatch — continuing identity-only', {
      connected: signer.pubkey,
      expected: pubkey,
    });
    await signer.close();
  } catch (error) {
    signal.throwIfAborted();
    console.warn(
      '[obrin-login] Obrin relay upgrade: createBunkerSigner failed — continuing identity-only (auth-only).',
      error,
    );
  } finally {
    wipe(clientSecretKey);
  }
  return authOnly;
}
