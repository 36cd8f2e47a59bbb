import type { Seconds } from '../../flow/clock.ts';

/** By how much the clocks of a board's members may differ. */
export const SKEW_SECONDS: Seconds = 300;

/** Whether only a wrong clock can have given this date. Members put aside what has one. */
export const isAhead = (date: Seconds, now: Seconds): boolean => date > now + SKEW_SECONDS;
