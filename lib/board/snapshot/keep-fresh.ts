import { runKeeperSnapshotDuty, type SnapshotDutyNeeds, type SnapshotDutyResult } from './duty.ts';

/** After each look, devices wait for different times: else all members would write a snapshot at once. */
const IDLE_MS = 20_000;
const JITTER_MS = 90_000;

const FAILED_AGAIN_MS = 30_000;
const AWAY_AGAIN_MS = 600_000;
/** With a new key, nobody can begin before there is a new snapshot. While none is due, a look asks no relay. */
const LOOK_AGAIN_MS = 60_000;
const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;

/** Sees to it, as long as a board is open, that newcomers find a fresh snapshot. */
export function keepSnapshotFresh(needs: SnapshotDutyNeeds & { readonly random: () => number }): void {
  const { session, person, clock, random } = needs;
  const signal = person.signal ? AbortSignal.any([session.signal, person.signal]) : session.signal;
  let stop = () => {};

  async function look(): Promise<void> {
    let waitMs = FAILED_AGAIN_MS;
    try {
      waitMs = untilNextLook(await runKeeperSnapshotDuty(needs, signal));
    } catch (error) {
      if (!signal.aborted) console.warn('boards: a snapshot could not be written:', error);
    }
    schedule(waitMs);
  }

  function schedule(waitMs: number): void {
    if (signal.aborted) return;
    stop = clock.later(() => void look(), Math.max(waitMs, IDLE_MS + Math.floor(random() * JITTER_MS)));
  }

  signal.addEventListener('abort', () => stop(), { once: true });
  schedule(0);
}

function untilNextLook(result: SnapshotDutyResult): number {
  switch (result.status) {
    case 'waiting':
      return result.reason === 'too-large' || result.reason === 'spent' ? DAY_MS : 0;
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
