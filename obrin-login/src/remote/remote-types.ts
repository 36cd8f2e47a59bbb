import type { Seconds } from '../../../lib/flow/clock.ts';
import type { NostrEvent, UnsignedEvent } from '../../../lib/nostr/event.ts';
import type { OpenSocket } from '../../../lib/nostr/relay-client.ts';
import type { RelayNeeds } from '../../../lib/nostr/relay-link.ts';
import type { SignerEffectBoundary } from '../effect-boundary.ts';

/** A step of a connection to a remote signer, for whoever shows how far it has come. */
export type NostrConnectStatus = {
  readonly type:
    | 'uri-created'
    | 'relay-connecting'
    | 'relay-connected'
    | 'signer-seen'
    | 'request-sent'
    | 'response-received'
    | 'auth-url'
    | 'timeout'
    | 'error';
  readonly phase?: 'pairing' | 'relay' | 'request' | 'response' | 'publish' | 'abort';
  readonly relay?: string;
  /** What the signer was asked for, in the words of NIP-46. */
  readonly method?: string;
  readonly requestId?: string;
  readonly message?: string;
  /** What the message says, where a request or the pairing has failed with it. */
  readonly error?: Error;
  readonly authUrl?: string;
  /** The link of a new pairing. */
  readonly uri?: string;
  /** How long the signer has, in milliseconds. */
  readonly timeoutMs?: number;
  readonly clientPubkey?: string;
  readonly signerPubkey?: string;
  /** On which the signer is spoken to. */
  readonly relays?: readonly string[];
  /** In milliseconds. */
  readonly timestamp?: number;
};

/** How this program presents itself to a remote signer, and what it does while the signer makes it wait. */
export type RemoteSignerOptions = {
  /** This program's key towards remote signers, 32 bytes. The signer keeps a copy of its own. */
  readonly clientSecretKey: Uint8Array;
  readonly relays: RelayNeeds;
  /** Gives up the connecting. What was opened for it is closed. */
  readonly signal?: AbortSignal | undefined;
  /** For connecting as a whole. Without it only each request has its limit, and a pairing 300,000 ms. */
  readonly timeoutMs?: number | undefined;
  readonly requestTimeoutMs?: number | undefined;
  /** Shown by the signer. */
  readonly appName?: string | undefined;
  readonly appUrl?: string | undefined;
  readonly onStatus?: ((status: NostrConnectStatus) => void) | undefined;
  /** Opens the web page on which the signer wants the person to approve. Without it such a request fails. */
  readonly onauth?: ((url: string) => void) | undefined;
};

/** For a request that may leave only while its caller is still current: no frame of it is sent after that. */
export type Nip46RequestGuard = SignerEffectBoundary & {
  current(): boolean;
  /** Gives the sockets that carry this one request. */
  readonly openSocket: OpenSocket;
};

/** What only a remote signer can do. */
export type RemoteSignerOperations = {
  ping(): Promise<void>;
  /** Asks the signer where it wants to be reached. Resolves with whether that changed; never fails. */
  switchRelays(): Promise<boolean>;
  /** Makes the signer forget this program. */
  logout(): Promise<void>;
  signEventGuarded(event: UnsignedEvent, guard: Nip46RequestGuard): Promise<NostrEvent>;
  encryptNip44Guarded(peer: string, text: string, guard: Nip46RequestGuard): Promise<string>;
  decryptNip44Guarded(peer: string, payload: string, guard: Nip46RequestGuard): Promise<string>;
  /** Asks a hardware signer for a key of its own for meetings. `nonce` is 16 bytes. */
  provisionRendezvous(index: number, nonce: Uint8Array, expiry: Seconds): Promise<string>;
};
