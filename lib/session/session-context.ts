import type { Clock } from '../flow/clock.ts';

/** What every part of a session may know of it. */
export type SessionContext = {
  readonly roomId: string;
  /** This device's public key. */
  readonly device: string;
  readonly clock: Clock;
  /** Aborts when the session leaves the room. */
  readonly signal: AbortSignal;
  /** False once the session has left or the room has ended. To be asked again after every wait. */
  live(): boolean;
};
