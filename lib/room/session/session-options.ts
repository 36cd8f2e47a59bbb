import type { Clock } from '../../flow/clock.ts';
import type { EventSigner, NostrEvent } from '../../nostr/event.ts';
import type { Transport } from '../../nostr/transport.ts';
import type { RoomPolicy } from '../access/room-policy.ts';

export type RoomSessionOptions = SessionIdentity & {
  /** 32 bytes. Whoever holds them can read the room. */
  readonly secret: Uint8Array;
  /** The caller closes it, after `leave`. */
  readonly transport: Transport;
  readonly clock: Clock;
  /** This device's own key for the room. */
  readonly deviceSk: Uint8Array;
  /** The one key that may move the room to a new key of its own. Without it nobody can. */
  readonly authority?: string | undefined;
  readonly policy?: RoomPolicy | undefined;
  /** Whole seconds. Nothing that the session publishes outlives it. */
  readonly endsAt?: number | undefined;
  readonly name?: string | undefined;
  /**
   * The room has moved to a key that this device does not hold: it still reads what came before, and sends nothing.
   * Called during `join` or at any time after it.
   */
  readonly onEpochWaiting?: ((waiting: boolean, state: EpochWaiting) => void) | undefined;
};

/** `moved`: nobody has brought this device up to date yet. */
export type EpochWaiting = 'moved';

/** Either the person's signer is at hand, or the credential was issued elsewhere and cannot be renewed here. */
export type SessionIdentity = PersonHere | PersonElsewhere;

export type PersonHere = {
  readonly identity: EventSigner;
  readonly credential?: undefined;
  /** A credential from an earlier visit, used while it is good. */
  readonly resume?: NostrEvent | undefined;
  /** The seal secrets from earlier visits, oldest first. The session takes copies. */
  readonly sealKeys?: readonly Uint8Array[] | undefined;
  /**
   * Keeps a new credential before the session uses it, for the next visit to resume with. When it fails, the same credential
   * is offered again next time. The seal secret is wiped once the promise settles.
   */
  readonly retainCredential?: ((credential: NostrEvent, sealSk: Uint8Array) => Promise<unknown>) | undefined;
};

export type PersonElsewhere = { readonly credential: NostrEvent; readonly identity?: undefined };
