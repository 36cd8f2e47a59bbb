import type { Seconds } from '../flow/clock.ts';

const FIRST_PAUSES: readonly Seconds[] = [5, 15, 30];
export const LONGEST_PAUSE: Seconds = 60;

/** How long something that no relay has taken waits before it is sent again. */
export const pauseAfter = (failures: number): Seconds => FIRST_PAUSES[failures - 1] ?? LONGEST_PAUSE;
