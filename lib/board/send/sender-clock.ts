import { isAhead, SKEW_SECONDS } from '../encoding/clock-skew.ts';
import type { ClockSample } from '../receive/feed-types.ts';

/** Whole seconds. */
export type SenderClock = {
  readonly now: number;
  /** What this device has signed for the board before. */
  readonly signedAt: readonly number[];
  readonly rekeyCreatedAt?: number | undefined;
  readonly person: string;
  readonly samples: readonly ClockSample[];
};

/** The fewest clocks that can show which one is wrong, this device's included. */
const FEWEST_CLOCKS = 3;

/** Gives the date to sign with: never an earlier one than before. Throws when the clock of this device must be wrong. */
export function signingDate({ now, signedAt, rekeyCreatedAt = 0, person, samples }: SenderClock): number {
  if (now < rekeyCreatedAt - 2 * SKEW_SECONDS) throw heldBy('before-rekey');
  // a member whose clock is wrong must not stop members whose clocks are right
  const offsets = new Map(samples.map(({ source, offsetSeconds }) => [source, offsetSeconds])).set(person, 0);
  if (offsets.size >= FEWEST_CLOCKS && Math.abs(medianOf([...offsets.values()])) > SKEW_SECONDS) {
    throw heldBy('sample-skew');
  }
  return Math.max(now, ...signedAt.filter((date) => !isAhead(date, now)));
}

const heldBy = (reason: string) => new Error(`Sender clock is held: ${reason}`);

function medianOf(values: readonly number[]): number {
  const sorted = values.toSorted((a, b) => a - b);
  const middle = sorted.slice(Math.ceil(sorted.length / 2) - 1, Math.floor(sorted.length / 2) + 1);
  return middle.reduce((sum, value) => sum + value, 0) / middle.length;
}
