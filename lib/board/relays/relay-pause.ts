import type { RelayPause } from '../store/sent-rows.ts';

/** For so many milliseconds a relay is left alone after a failure. */
export function pauseLeft(pauses: readonly RelayPause[] | undefined, relay: string, nowMs: number): number {
  const pause = pauses?.find((each) => each.relay === relay);
  if (!pause) return 0;
  const left = pause.nextAllowedMs - nowMs;
  // a pause that seems longer than it was made is over: the clock was set back since
  return left > pause.delayMs ? 0 : Math.max(0, left);
}
