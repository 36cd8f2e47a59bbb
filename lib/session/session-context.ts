import type { Clock } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { RozudovProof } from '../room/access/room-policy.ts';
import { type Expiry, expiryOnNode } from '../room/events/expiration.ts';
import type { ScopeKey } from '../room/room-keys.ts';
import type { SessionHost } from './host/session-host.ts';
import type { KnownRoom } from './session-options.ts';

/** What all parts of a session share. */
export type SessionContext = {
  readonly roomId: string;
  /** This device's public key. */
  readonly device: string;
  readonly clock: Clock;
  /** Returns a fraction from 0 up to, but not including, 1. */
  random(): number;
  /** Aborts when the session leaves the room. */
  readonly signal: AbortSignal;
  /** False once the session has left or the room has ended. Ask again after every wait. */
  live(): boolean;
  readonly host: Pick<SessionHost, 'copy' | 'timers'>;
};

/** No event may outlive its room. */
export const expiryOf = ({ endsAt, isOnNode }: Pick<KnownRoom, 'endsAt' | 'isOnNode'>, clock: Clock) =>
  isOnNode ? expiryOnNode(clock, endsAt) : endsAt;

/** What this device needs to send in the room. */
export type SessionVoice = {
  readonly participant: string;
  readonly deviceSk: Uint8Array;
  /** No event of this device outlives the room. */
  readonly expiresAt: Expiry | undefined;
  /** The room's present keys. */
  epoch(): ScopeKey;
  /** Null before the device is admitted. */
  credential(): NostrEvent | null;
  /** The proof of an issuer who vouches for the person. */
  readonly proof?: RozudovProof | undefined;
  publish(event: NostrEvent): Promise<unknown>;
};
