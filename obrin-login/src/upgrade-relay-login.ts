/*
 * Turns an approval into a session, by way of a signer connection when the approval carries a link
 * for one. A session that can only prove identity is built first, and it is the result both when
 * there is no link and when the connection gives back no signer. Otherwise the same person and
 * proof go into a `bunker` session with the connected signer. An abort, or an error that reaches
 * this function, rejects instead of yielding the weaker session.
 */
import { wipe } from '../../lib/crypto/bytes.ts';
import type { RelayApproval } from './approval-answer.ts';
import { createAuthOnlySigner } from './auth-only-signer.ts';
import type { LoginStorage } from './login-storage.ts';
import type { SignerSession } from './login-types.ts';
import { type ConnectionNeeds, type ConnectionProblems, connectApprovedSigner } from './remote/approved-signer.ts';
import { loadOrCreateClientKey } from './stored-session.ts';

export type UpgradeNeeds = ConnectionNeeds & { readonly storage: LoginStorage };

/**
 * An approval proves who the person is. To sign, their signer has to be connected as well, by the link that may come with the
 * approval. Without it the session stays one that cannot sign.
 */
export async function upgradeRelayLogin(
  { pubkey, authEvent, displayName, bunkerUri }: RelayApproval,
  { storage, ...needs }: UpgradeNeeds,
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

  // Loading may create the key and write it to storage, so it waits until a link is known to
  // exist.
  const clientSecretKey = await loadOrCreateClientKey(storage);
  try {
    // Loading the key takes no signal, so an abort in the meantime is noticed here. The check
    // stands inside the `try` so that the key is wiped in this case too.
    signal.throwIfAborted();
    const signer = await connectApprovedSigner({ pubkey, bunkerUri, clientSecretKey }, needs, signal, PROBLEMS);
    return signer ? { ...approved, method: 'bunker', signer } : authOnly;
  } finally {
    // Runs after success, fallback and throw alike, because the loader leaves the wiping of its
    // copy to the caller.
    wipe(clientSecretKey);
  }
}

const PROBLEMS: ConnectionProblems = {
  otherKey: '[obrin-login] Obrin relay upgrade: bunker pubkey mismatch — continuing identity-only',
  failure: '[obrin-login] Obrin relay upgrade: createBunkerSigner failed — continuing identity-only (auth-only).',
};
