import { type Clock, every } from '../../../lib/flow/clock.ts';
import type { Life } from '../../../lib/flow/life.ts';

/** Long enough to carry an open call on a closed laptop from one room to the next. */
const LONGEST_SLEEP_MS = 5 * 60_000;
/** The call is found again within a few seconds of waking. The microphone must be off by then. */
const LOOK_MS = 1000;

/**
 * Leaves the call that a computer has slept through, or a phone whose page was stopped. A person who closed their laptop in place of
 * leaving would else be heard as soon as they open it, by members on another call that began meanwhile.
 */
export function leaveAfterSleep(life: Life, clock: Clock, leave: () => void): void {
  // The steady clock misses a sleep on a computer whose time of day was further ahead before it was set right.
  // A member who sets their clock ahead by as much leaves, too. It was right before: devices with wrong clocks don't meet on a call.
  let lookedAt = clock.nowMs();
  const look = () => {
    const slept = clock.nowMs() - lookedAt;
    lookedAt = clock.nowMs();
    if (slept > LONGEST_SLEEP_MS) leave();
  };
  life.onClose(every(clock, LOOK_MS, look));
}
