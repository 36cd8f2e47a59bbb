import { RecentMap } from '../../../../lib/recent-map.ts';

/** Rings once for each call, and not for people who have just put down the phone. */
export type RingDecider = {
  /** `call` is the one that the room offers. `busy` means that the person is on it, or on another one. */
  update(call: string | null, busy: boolean, now: number): 'ring' | 'quiet' | 'stop' | null;
};

/** From the beginning of a call. */
export const RING_SECONDS = 60;
const QUIET_MS = 60_000;
const MOST_HANDLED = 256;

/** Times are in milliseconds. */
export function createRingDecider(): RingDecider {
  const handled = new RecentMap<string, true>(MOST_HANDLED);
  let ringing: string | null = null;
  let busyAt = Number.NEGATIVE_INFINITY;

  return {
    update(call, busy, now) {
      if (busy) busyAt = now;
      if (call === null || busy) {
        if (call !== null) handled.set(call, true);
        if (ringing === null) return null;
        ringing = null;
        return 'stop';
      }
      if (handled.has(call)) return null;
      handled.set(call, true);
      if (now - busyAt < QUIET_MS) return 'quiet';
      ringing = call;
      return 'ring';
    },
  };
}
