import type { Seconds } from '../../../../lib/flow/clock.ts';
import type { ControlMessage } from './read-control.ts';

const RECENT_SECONDS = 30;

/** Whoever comes in hears all that was said for a month, and most of it was meant for that moment. */
export const isRecent = ({ sentAt }: ControlMessage, now: Seconds): boolean => sentAt >= now - RECENT_SECONDS;
