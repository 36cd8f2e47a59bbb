import { type Clock, pause } from '../../../lib/flow/clock.ts';

/** Resolves when the relay may get the next event that it has lost. */
export type ReseedPace = (relay: string) => Promise<void>;

/** Relays take some 240 frames a minute, in which the person writes and reads as well. */
const BETWEEN_EVENTS_MS = 2000;

/** One for all rooms together: relays count by address. */
export function createReseedPace(clock: Clock): ReseedPace {
  const freeAt = new Map<string, number>();
  return async (relay) => {
    const now = clock.steadyMs();
    const at = Math.max(now, freeAt.get(relay) ?? 0);
    freeAt.set(relay, at + BETWEEN_EVENTS_MS);
    if (at > now) await pause(clock, at - now);
  };
}
