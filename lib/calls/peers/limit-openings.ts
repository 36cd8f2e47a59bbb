import type { Clock } from '../../flow/clock.ts';

const OPENINGS_MS = 20_000;

/**
 * Returns a function that says whether another connection may be opened now. The engine has a common limit for all, and counts
 * closed ones for minutes. So one member must not use it up for the others.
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
