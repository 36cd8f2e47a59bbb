import type { NostrEvent } from '../../lib/nostr/event.ts';
import type { Signer, SignerMethod } from './signer.ts';

/** A signed-in person. */
export type SignerSession = {
  readonly pubkey: string;
  readonly method: SignerMethod;
  readonly signer: Signer;
  /** The login proof that the signer gave. */
  readonly authEvent: NostrEvent;
};

/** What the sign-in dialog shows and can ask for. Each way gives a session, or fails with what the dialog shows. */
export type LoginWays = {
  readonly appName: string;
  readonly hasExtension: boolean;
  withExtension(signal: AbortSignal): Promise<SignerSession>;
  withPastedKey(text: string, password: string): Promise<SignerSession>;
};

/** Resolves with null when the person gave up. */
export type LoginDialog = (ways: LoginWays) => Promise<SignerSession | null>;
