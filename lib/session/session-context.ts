import type { Clock } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { RozudovProof } from '../room/access/room-policy.ts';
import { type Expiry, expiryOnNode } from '../room/events/expiration.ts';
import type { ScopeKey } from '../room/room-keys.ts';
import type { SessionHost } from './host/session-host.ts';
import type { KnownRoom } from './session-options.ts';

/** What every part of a session may know of it. */
export type SessionContext = {
  readonly roomId: string;
  /** This device's public key. */
  readonly device: string;
  readonly clock: Clock;
  /** From 0 to below 1. */
  random(): number;
  /** Aborts when the session leaves the room. */
  readonly signal: AbortSignal;
  /** False once the session has left or the room has ended. To be asked again after every wait. */
  live(): boolean;
  readonly host: Pick<SessionHost, 'copy' | 'timers'>;
};

/** No event outlives its room. */
export const expiryOf = ({ endsAt, isOnNode }: Pick<KnownRoom, 'endsAt' | 'isOnNode'>, clock: Clock) =>
  isOnNode ? expiryOnNode(clock, endsAt) : endsAt;

/** With what this device speaks in the room. */
export type SessionVoice = {
  readonly participant: string;
  readonly deviceSk: Uint8Array;
  /** Nothing that it says outlives the room. */
  readonly expiresAt: Expiry | undefined;
  /** The room's keys as they stand now. */
  epoch(): ScopeKey;
  /** None before the device is let in. */
  credential(): NostrEvent | null;
  /** Somebody vouches for the person. */
  readonly proof?: RozudovProof | undefined;
  publish(event: NostrEvent): Promise<unknown>;
};
