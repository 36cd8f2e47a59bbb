import { type Clock, every } from '../../../lib/flow/clock.ts';
import type { Life } from '../../../lib/flow/life.ts';

/** Long enough to carry an open call on a closed laptop from one room to the next. */
const LONGEST_SLEEP_MS = 5 * 60_000;
/** The call is found again within a few seconds of waking. The microphone must be off by then. */
const LOOK_MS = 1000;

/**
 * Leaves the call that a computer has slept through. A person who closed their laptop in place of leaving would else be heard as
 * soon as they open it, by members on another call that began meanwhile.
 */
export function leaveAfterSleep(life: Life, clock: Clock, leave: () => void): void {
  let lookedAt = clock.steadyMs();
  const look = () => {
    const slept = clock.steadyMs() - lookedAt;
    lookedAt = clock.steadyMs();
    if (slept > LONGEST_SLEEP_MS) leave();
  };
  life.onClose(every(clock, LOOK_MS, look));
}
