/** Rings once for each call, and not for people who have just put down the phone. */
export type RingDecider = {
  /** `call` is the one that the room offers. `busy` means that the person is on it, or on another one. */
  update(call: string | null, busy: boolean, now: number): 'ring' | 'quiet' | 'stop' | null;
};

/** From the beginning of a call. */
export const RING_SECONDS = 60;
const QUIET_MS = 60_000;

/** Times are in milliseconds. */
export function createRingDecider(): RingDecider {
  const handled = new Set<string>();
  let ringing: string | null = null;
  let busyAt = Number.NEGATIVE_INFINITY;

  return {
    update(call, busy, now) {
      if (busy) busyAt = now;
      if (call === null || busy) {
        if (call !== null) handled.add(call);
        if (ringing === null) return null;
        ringing = null;
        return 'stop';
      }
      if (handled.has(call)) return null;
      handled.add(call);
      if (now - busyAt < QUIET_MS) return 'quiet';
      ringing = call;
      return 'ring';
    },
  };
}
