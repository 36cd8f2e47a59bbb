import { runKeeperSnapshotDuty, type SnapshotDutyNeeds, type SnapshotDutyResult } from './duty.ts';

/** After each look, devices wait for different times: else all members would write a snapshot at once. */
const IDLE_MS = 20_000;
const JITTER_MS = 90_000;

const FAILED_AGAIN_MS = 30_000;
/** While newcomers wait for it. */
const URGENT_AGAIN_MS = 3_000;
const AWAY_AGAIN_MS = 600_000;
/** The time between two looks. While no snapshot is due, a look asks no relay. */
const LOOK_AGAIN_MS = 60_000;
const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;

type KeepingNeeds = SnapshotDutyNeeds & {
  readonly random: () => number;
  /** Whether there is none because the board is too large for its relays, and has no file server that would take it. */
  show(isTooLarge: boolean): void;
};

/**
 * Keeps a fresh snapshot on the relays for newcomers, as long as the board is open. Gives what has it look at once, for the keeper's
 * device: under a new key, no newcomer can join before there is a new snapshot.
 */
export function keepSnapshotFresh(needs: KeepingNeeds): () => void {
  const { session, person, clock, random, show } = needs;
  const signal = person.signal ? AbortSignal.any([session.signal, person.signal]) : session.signal;
  let stop = () => {};
  let isLooking = false;
  /** How often it was called for, and how many of these calls have been answered. */
  let [called, answered] = [0, 0];

  async function look(): Promise<void> {
    isLooking = true;
    const calls = called;
    let waitMs = FAILED_AGAIN_MS;
    try {
      const result = await runKeeperSnapshotDuty(needs, signal);
      const isTooLarge = result.status === 'waiting' && result.reason === 'too-large';
      // a look that has to wait has not told anything
      if (isTooLarge || (result.status !== 'waiting' && result.status !== 'incomplete')) show(isTooLarge);
      if (isTooLarge || hasOne(result)) answered = calls;
      waitMs = untilNextLook(result);
    } catch (error) {
      if (!signal.aborted) console.warn('boards: a snapshot could not be written:', error);
    }
    isLooking = false;
    schedule(waitMs);
  }

  function schedule(waitMs: number): void {
    if (signal.aborted) return;
    const idleMs = Math.max(waitMs, IDLE_MS + Math.floor(random() * JITTER_MS));
    stop = clock.later(() => void look(), called > answered ? URGENT_AGAIN_MS : idleMs);
  }

  signal.addEventListener('abort', () => stop(), { once: true });
  schedule(0);
  return () => {
    called += 1;
    if (isLooking || signal.aborted) return;
    stop();
    void look();
  };
}

/** Whether newcomers find a snapshot. */
function hasOne(result: SnapshotDutyResult): boolean {
  if (result.status === 'written') return result.hasArrived;
  return result.status === 'checked' || result.status === 'nothing-due';
}

function untilNextLook(result: SnapshotDutyResult): number {
  switch (result.status) {
    case 'waiting':
      // a file server may come at any time
      return result.reason === 'too-large' ? HOUR_MS : result.reason === 'spent' ? DAY_MS : 0;
    case 'written':
      return result.isComplete ? LOOK_AGAIN_MS : (result.retryAfterMs ?? 0);
    case 'not-keeper':
      return HOUR_MS;
    case 'nothing-due':
    case 'checked':
      return LOOK_AGAIN_MS;
    case 'incomplete':
      return AWAY_AGAIN_MS;
  }
}
