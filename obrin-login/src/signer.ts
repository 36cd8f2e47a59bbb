import type { EventSigner } from '../../lib/nostr/event.ts';

/** Where the person's key is: in a browser extension (NIP-07), or pasted into this page. */
export type SignerMethod = 'nip07' | 'nsec';

/** Encryption between the person and one peer. */
export type PeerEncryption = {
  encrypt(peer: string, text: string): Promise<string>;
  decrypt(peer: string, payload: string): Promise<string>;
};

/** Acts with a person's key, whatever holds it. Whoever holds the session closes it, and may do so twice. */
export type Signer = EventSigner & {
  readonly method: SignerMethod;
  /** Absent when the holder of the key cannot encrypt (NIP-44 version 2). */
  readonly nip44?: PeerEncryption;
  close(): Promise<void>;
};
