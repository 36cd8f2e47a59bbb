import { wipe } from '../../lib/crypto/bytes.ts';
import { completeAndroidCallback } from './android-callback.ts';
import { createGuardedSigner, type GuardedSigner } from './deferred-signer.ts';
import type { CallbackNeeds, CallbackOutcome } from './login-callback.ts';
import type { LoginStorage } from './login-storage.ts';
import type { SignerSession } from './login-types.ts';
import { completeRedirectCallback } from './redirect-callback.ts';
import { type ConnectionNeeds, type ConnectionProblems, connectApprovedSigner } from './remote/approved-signer.ts';
import { loadOrCreateClientKey, persistSession, updateStoredBunkerUri } from './stored-session.ts';

export type RedirectCallbackNeeds = CallbackNeeds &
  ConnectionNeeds & {
    /** Keeps the new sign-in, where that is another storage than the one in which it was begun. */
    readonly keepIn?: LoginStorage;
    /** Otherwise the session is there at once, and can sign when its signer has come. */
    readonly waitForBunker?: boolean;
    /** Throws what speaks against the session. Then it ends, and the sign-in that was kept before stays as it is. */
    readonly check?: (session: SignerSession) => void;
  };

const PROBLEMS: ConnectionProblems = {
  otherKey: '[obrin-login] redirect upgrade: bunker pubkey mismatch — staying auth-only (cannot sign)',
  failure:
    '[obrin-login] redirect upgrade: createBunkerSigner failed — staying auth-only (no live signing). ' +
    'Reconnect/relay issue or signer device unreachable.',
};

/** Ends a sign-in for which the page was left, whichever signer has sent the person back. */
export async function handleRedirectCallback(needs: RedirectCallbackNeeds): Promise<CallbackOutcome> {
  const android = await completeAndroidCallback(needs);
  const outcome = android.kind === 'no-callback' ? await completeRedirectCallback(needs) : android;
  if (outcome.kind !== 'session') return outcome;

  const { storage, keepIn = storage } = needs;
  const { bunkerUri } = outcome;
  if (!bunkerUri && outcome.session.method === 'redirect') {
    console.warn(
      '[obrin-login] redirect login carried no bunkerUri — auth-only ephemeral (cannot sign). ' +
        'The signer device must enable its NIP-46 server to return a bunker:// URI.',
    );
  }
  const remote = bunkerUri ? await connect(outcome.session.pubkey, bunkerUri, keepIn, needs) : null;
  if (needs.waitForBunker) await remote?.upgrade;
  const session: SignerSession = remote ? { ...outcome.session, method: 'bunker', signer: remote } : outcome.session;
  try {
    needs.check?.(session);
    await persistSession(session, keepIn);
  } catch (error) {
    await session.signer.close();
    throw error;
  }
  // the signer may have moved to other relays before it was there
  void remote?.upgrade.then(() => updateStoredBunkerUri(keepIn, bunkerUri ?? '', remote.connection.bunkerUri));
  return { kind: 'session', session };
}

async function connect(
  pubkey: string,
  bunkerUri: string,
  storage: LoginStorage,
  needs: RedirectCallbackNeeds,
): Promise<GuardedSigner> {
  const clientSecretKey = await loadOrCreateClientKey(storage);
  try {
    return createGuardedSigner({
      pubkey,
      bunkerUri,
      clientSecretKey,
      connect: (connection, signal) => connectApprovedSigner({ ...connection, pubkey }, needs, signal, PROBLEMS),
    });
  } finally {
    wipe(clientSecretKey);
  }
}
