import type { Clock } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { ScopeKey } from '../room/room-keys.ts';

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
};

/** With what this device speaks in the room. */
export type SessionVoice = {
  readonly participant: string;
  readonly deviceSk: Uint8Array;
  /** When the room ends, in whole seconds. */
  readonly endsAt: number | undefined;
  /** The room's keys as they stand now. */
  epoch(): ScopeKey;
  /** None before the device is let in. */
  credential(): NostrEvent | null;
  publish(event: NostrEvent): Promise<unknown>;
};
