import type { Clock } from '../../lib/flow/clock.ts';
import type { NostrEvent } from '../../lib/nostr/event.ts';
import type { NostrConnectStatus } from './remote/remote-types.ts';
import type { Signer, SignerMethod } from './signer.ts';

/** `amber` is a signer on Android: it gave its proof once, and the session cannot sign. */
export type SessionMethod = SignerMethod | 'amber';

/** A signed-in person. */
export type SignerSession = {
  readonly pubkey: string;
  readonly method: SessionMethod;
  readonly signer: Signer;
  /** The login proof that the signer gave. */
  readonly authEvent: NostrEvent;
  /** In milliseconds. After this the sign-in does not come back by itself. */
  readonly expiresAt?: number | undefined;
  /** The name by which the signer knows the person. */
  readonly displayName?: string | undefined;
};

/**
 * How a person can sign in: with a browser extension, an Android signer, the signer web application on another device or on
 * this one, a remote signer whose link they have, a remote signer that reads ours, or a pasted key.
 */
export type LoginMethod = 'nip07' | 'amber' | 'remote-obrin' | 'local-obrin' | 'bunker' | 'nostrconnect' | 'nsec';

/** What a remote signer needs of the screen while it connects. */
export type RemoteSignerScreen = {
  /** Aborts when the person leaves the screen. A signer that comes later is closed by whoever made it. */
  readonly signal: AbortSignal;
  /** The signer wants the person to approve in this web page first. */
  showApproval(url: string): void;
};

/** What the sign-in dialog shows and can ask for. What a way fails with stands in the dialog, in plain words. */
export type LoginWays = {
  readonly appName: string;
  readonly clock: Clock;
  /** In the order in which they are offered. */
  readonly methods: readonly LoginMethod[];
  /** Those of them that wait behind "Advanced". */
  readonly advancedMethods: readonly LoginMethod[];
  /** Goes straight to this way. Whoever gives it up has given up the sign-in. */
  readonly preferredMethod?: LoginMethod;
  /** Other words than usual on the buttons, and above them. */
  readonly labels?: LoginLabels;
  readonly intro?: string;
  /** Whether the way can be used here and now. An extension may come and go while the dialog is open. */
  isAvailable(method: LoginMethod): boolean;
  /** On a phone, "this device" is the one that holds the signer. */
  readonly mobile: boolean;

  /** Tells when the extension has said who the person is, and is asked for the login proof. */
  withExtension(signal: AbortSignal, onKnown?: () => void): Promise<SignerSession>;
  withPastedKey(text: string, password: string): Promise<SignerSession>;
  /** Connects the remote signer that a `bunker:` link names. */
  connectBunker(link: string, screen: RemoteSignerScreen): Promise<Signer>;
  /** Starts a new pairing: a `nostrconnect:` link to show, and the signer that will answer it. */
  pairSigner(screen: PairingScreen): Promise<Signer>;
  /** Asks a connected remote signer for the login proof. Closes it when it gives none. */
  prove(signer: Signer, signal: AbortSignal): Promise<SignerSession>;
  /** Asks the signer web application, on this device or on another, and waits for its approval over the relays. */
  withSignerApp(screen: ApprovalScreen): Promise<SignerSession>;
  /**
   * Leaves the page for the signer on this Android device, which opens it again with its answer. Fails when the signal
   * aborts while the page is still here.
   */
  withAndroidSigner(signal: AbortSignal): Promise<never>;
};

/** What the signer web application needs of the screen. */
export type ApprovalScreen = {
  /** Aborts when the person leaves the screen. A signer that comes later is closed by whoever made it. */
  readonly signal: AbortSignal;
  /** Called once: the link to open or to scan, and the second at which it stops counting. */
  showRequest(request: { readonly link: string; readonly expiresAt: number }): void;
  /** The person has approved, and their signer is being connected. */
  connecting(): void;
};

export type PairingScreen = RemoteSignerScreen & {
  /** Called once, before anything is awaited from the signer. */
  showLink(link: string): void;
  onStatus(status: NostrConnectStatus): void;
};

export type LoginLabels = Partial<Record<LoginMethod, { readonly title?: string; readonly hint?: string }>>;

/** Resolves with null when the person gave up. Fails when a remote signer gave no valid proof. */
export type LoginDialog = (ways: LoginWays) => Promise<SignerSession | null>;
