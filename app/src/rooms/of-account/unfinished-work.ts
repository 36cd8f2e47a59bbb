import type { Clock } from '../../../../lib/flow/clock.ts';

/** Tries work again within minutes that cannot be done now, because the disk is full, a clock is behind or no relay is there. */
export interface UnfinishedWork {
  /** Does the work now, and again when it throws. */
  try(about: string, work: () => void): void;
  /** Does the work later, in place of what was still to be done about the same thing. */
  later(about: string, work: () => void): void;
  close(): void;
}

const FIRST_WAIT_MS = 60_000;
const LONGEST_WAIT_MS = 300_000;

export function createUnfinishedWork(clock: Clock): UnfinishedWork {
  const undone = new Map<string, () => void>();
  let wait = FIRST_WAIT_MS;
  let triedAt = Number.NEGATIVE_INFINITY;
  let stopWaiting: (() => void) | null = null;
  let isClosed = false;

  function later(about: string, work: () => void): void {
    if (isClosed) return;
    undone.set(about, work);
    if (stopWaiting) return;
    // the work counts as failed again when it comes back soon, since relays take a while to say no
    const hasFailedAgain = clock.steadyMs() - triedAt < wait;
    wait = hasFailedAgain ? Math.min(2 * wait, LONGEST_WAIT_MS) : FIRST_WAIT_MS;
    stopWaiting = clock.later(again, wait);
  }

  function tryNow(about: string, work: () => void): void {
    undone.delete(about);
    try {
      work();
    } catch (error) {
      console.warn('Something about the rooms of the account is still to be done:', error);
      later(about, work);
    }
  }

  function again(): void {
    stopWaiting = null;
    triedAt = clock.steadyMs();
    for (const [about, work] of [...undone]) tryNow(about, work);
  }

  return {
    try: tryNow,
    later,
    close() {
      isClosed = true;
      stopWaiting?.();
    },
  };
}
