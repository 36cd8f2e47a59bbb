import type { Clock } from '../../flow/clock.ts';

const OPENINGS_MS = 20_000;

/**
 * Says each time whether another connection may be opened. The engine has a limit for all of them together, and counts closed ones
 * for minutes: nobody must use it up for the others.
 */
export function limitOpenings(clock: Clock, most: number): () => boolean {
  let opened: readonly number[] = [];
  return () => {
    const now = clock.steadyMs();
    opened = opened.filter((at) => at > now - OPENINGS_MS);
    if (opened.length >= most) return false;
    opened = [...opened, now];
    return true;
  };
}
