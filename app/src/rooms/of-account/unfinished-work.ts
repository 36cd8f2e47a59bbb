import type { Clock } from '../../../../lib/flow/clock.ts';

/** Work that cannot be done now, because the disk is full, a clock is behind or no relay is there, is tried again within minutes. */
export interface UnfinishedWork {
  /** Now, and again when it throws. */
  try(about: string, work: () => void): void;
  /** What was still to be done about the same thing gives way. */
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
    // relays take a while to say no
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
