import { randomBytes, toHex, wipe } from '../../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import type { RelayNeeds } from '../../../lib/nostr/relay-link.ts';
import type { LoginStorage } from '../login-storage.ts';
import type { LoginWays, RemoteSignerScreen } from '../login-types.ts';
import { loadOrCreateClientKey } from '../stored-session.ts';
import { createBunkerSigner, createBunkerSignerFromNostrConnect } from './bunker-signer.ts';
import type { NostrConnectStatus, RemoteSignerOptions } from './remote-types.ts';
import { buildNostrConnectUri } from './signer-links.ts';

export type RemoteLoginNeeds = {
  readonly appName: string;
  readonly origin: string;
  readonly storage: LoginStorage;
  readonly relays: RelayNeeds;
  /** Where a signer that reads our link can answer. */
  readonly relayUrls: readonly string[];
  readonly nostrConnectPerms?: readonly string[] | undefined;
  /** Hears of the pairing as well as the screen does. */
  readonly onNostrConnectStatus?: ((status: NostrConnectStatus) => void) | undefined;
  /** How long a signer has to answer it. */
  readonly pairingMs: number;
  /** For approvals that the signer wants when the screen is gone. */
  readonly onauth?: ((url: string) => void) | undefined;
};

const DEFAULT_PERMS = ['sign_event', 'nip44_encrypt', 'nip44_decrypt'];

/** Both ways to a remote signer: by its link, and by ours. */
export function remoteSignerLogin(needs: RemoteLoginNeeds): Pick<LoginWays, 'connectBunker' | 'pairSigner'> {
  const { appName, origin, storage, relays, relayUrls, nostrConnectPerms = DEFAULT_PERMS, pairingMs } = needs;

  /** Signers know this program by one key, however often the person signs in. */
  async function withClientKey<T>(
    { signal, showApproval }: RemoteSignerScreen,
    connect: (options: RemoteSignerOptions) => Promise<T>,
  ): Promise<T> {
    const clientSecretKey = await loadOrCreateClientKey(storage);
    try {
      signal.throwIfAborted();
      const onauth = (url: string) => (signal.aborted ? needs.onauth?.(url) : showApproval(url));
      return await connect({ clientSecretKey, relays, signal, appName, appUrl: origin, onauth });
    } finally {
      wipe(clientSecretKey);
    }
  }

  return {
    connectBunker: (link, screen) => withClientKey(screen, (options) => createBunkerSigner(link, options)),
    pairSigner: (screen) =>
      withClientKey(screen, (options) => {
        const link = buildNostrConnectUri({
          clientPubkey: publicKeyOf(options.clientSecretKey),
          secret: toHex(randomBytes(16)),
          relays: relayUrls,
          perms: nostrConnectPerms,
          appName,
          appUrl: origin,
        });
        screen.showLink(link);
        const onStatus = (status: NostrConnectStatus) => {
          screen.onStatus(status);
          needs.onNostrConnectStatus?.(status);
        };
        return createBunkerSignerFromNostrConnect(link, { ...options, timeoutMs: pairingMs, onStatus });
      }),
  };
}
