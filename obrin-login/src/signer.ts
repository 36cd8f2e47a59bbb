import type { NostrEvent, UnsignedEvent } from '../../lib/nostr/event.ts';
import type { SignerEffectBoundary } from './effect-boundary.ts';
import type { RemoteSignerOperations } from './remote/remote-types.ts';

/**
 * Where the person's key is: in a browser extension (NIP-07), in a remote signer (NIP-46), pasted into this page, or out of
 * reach (`redirect`): then the signer only says who the person is.
 */
export type SignerMethod = 'nip07' | 'bunker' | 'nsec' | 'redirect';

/** Encryption between the person and one peer. */
export type PeerEncryption = {
  encrypt(peer: string, text: string, boundary?: SignerEffectBoundary): Promise<string>;
  decrypt(peer: string, payload: string, boundary?: SignerEffectBoundary): Promise<string>;
};

export type SignerCapabilities = { readonly canSignEvents: boolean; readonly hasNip44: boolean };

/** How a remote signer is reached again at the next start. Both are secrets. */
export type RemoteConnection = {
  /** With the relays on which the signer is now. */
  readonly bunkerUri: string;
  /** By which the signer was found, where it has moved since. */
  readonly firstUri?: string;
  /** The key of this program towards the signer, 32 bytes. */
  readonly clientSecretKey: Uint8Array;
};

/** Acts with a person's key, whatever holds it. Whoever holds the session closes it, and may do so twice. */
export type Signer = {
  readonly pubkey: string;
  readonly method: SignerMethod;
  /** What it can do now. A signer that is still connecting gains them later. */
  readonly capabilities: SignerCapabilities;
  /** Whether each use of the key runs inside the boundary that the caller hands in. */
  readonly providerEffectBoundary?: 1;
  /** Only an extension's: it is asked through what it offered when it was found, whatever it offers later. */
  readonly pinnedProviderCalls?: 1;
  signEvent(event: UnsignedEvent, signal?: AbortSignal, boundary?: SignerEffectBoundary): Promise<NostrEvent>;
  /** Absent when the holder of the key cannot encrypt (NIP-44 version 2). */
  readonly nip44?: PeerEncryption;
  /** The older encryption, for messages of other programs. */
  readonly nip04?: PeerEncryption;
  /** Of a remote signer only. Read it when it is needed: the signer may move to other relays. */
  readonly connection?: RemoteConnection;
  /** Of a remote signer only. */
  readonly nip46?: RemoteSignerOperations;
  close(): Promise<void>;
};
