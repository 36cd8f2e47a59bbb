import { type Clock, nowSeconds, type Seconds } from '../../flow/clock.ts';

/** The time of day may be corrected at any moment. */
const LOOK_AGAIN_SECONDS = 60;

/** Calls `run` once when the room's time is over. Returns a function that cancels this. */
export function atRoomEnd(clock: Clock, endsAt: Seconds, run: () => void): () => void {
  let stop = () => {};
  function look(): void {
    const left = endsAt - nowSeconds(clock);
    if (left > 0) stop = clock.later(look, Math.min(left, LOOK_AGAIN_SECONDS) * 1000);
    else run();
  }
  look();
  return () => stop();
}
