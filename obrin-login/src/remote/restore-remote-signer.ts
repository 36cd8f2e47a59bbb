/*
 * Brings a stored sign-in by remote signer back to life: it checks the stored link and client key,
 * reconnects, and compares the account the signer now speaks for with the stored one. Null has two
 * meanings for the storage: incomplete data is cleared, while a failed reconnect leaves it for
 * another try. A different account clears it and throws.
 */
import { isHexKeyInAnyCase } from '../../../lib/check.ts';
import { fromHex, wipe } from '../../../lib/crypto/bytes.ts';
import type { RelayNeeds } from '../../../lib/nostr/relay-link.ts';
import type { LoginStorage } from '../login-storage.ts';
import type { SignerSession } from '../login-types.ts';
import { OtherKeyError } from '../other-key-error.ts';
import { clearSessionStorage, type StoredSession, updateStoredBunkerUri } from '../stored-session.ts';
import { reconnectBunkerSigner } from './bunker-signer.ts';
import type { RemoteSignerOptions } from './remote-types.ts';
import { withRelay } from './signer-links.ts';

export type RemoteRestoreNeeds = Pick<RemoteSignerOptions, 'onStatus' | 'onauth'> & {
  readonly relays: RelayNeeds;
  /** Where signers find this program as well, whatever their link says. */
  readonly signInRelay?: string | undefined;
};

/** Null when the signer does not answer: it may at the next start. One that speaks for another account ends the sign-in. */
export async function restoreRemoteSigner(
  stored: StoredSession,
  storage: LoginStorage,
  { relays, signInRelay, onStatus, onauth }: RemoteRestoreNeeds,
): Promise<SignerSession | null> {
  const { pubkey, authEvent, bunkerUri, bunkerClientSk, expiresAt, displayName } = stored;
  if (!bunkerUri || !isHexKeyInAnyCase(bunkerClientSk)) {
    console.warn('[obrin-login] restore: the stored connection to the remote signer is incomplete — clearing.');
    await clearSessionStorage(storage, pubkey);
    return null;
  }

  // Added for this connection first; the stored link changes only after the account has matched.
  const link = signInRelay ? withRelay(bunkerUri, signInRelay) : bunkerUri;
  const clientSecretKey = fromHex(bunkerClientSk);
  try {
    const signer = await reconnectBunkerSigner(link, { clientSecretKey, relays, onStatus, onauth });
    if (signer.pubkey === pubkey) {
      // The signer may have moved to other relays, so its own link is preferred over the one used
      // to reach it.
      await updateStoredBunkerUri(storage, bunkerUri, signer.connection?.bunkerUri ?? link);
      return { pubkey, method: 'bunker', signer, authEvent, expiresAt, displayName };
    }
    await signer.close();
  } catch (error) {
    console.warn('[obrin-login] restore: bunker reconnect failed — keeping creds for the next retry.', error);
    return null;
  } finally {
    // Runs on success too: the signer works with its own copy of the key.
    wipe(clientSecretKey);
  }
  // Stands after the try, because the catch above would turn the error thrown here into null.
  console.warn('[obrin-login] restore: reconnected bunker pubkey mismatch — clearing session');
  await clearSessionStorage(storage, pubkey);
  throw new OtherKeyError();
}
