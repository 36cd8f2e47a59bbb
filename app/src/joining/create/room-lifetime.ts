import type { Seconds } from '../../../../lib/flow/clock.ts';
import { count, partsOf } from '../../room/endings/countdown.ts';
import { formatRoomTime } from '../../room/endings/end-texts.ts';

/** How long a new room lasts, as it stands in the sheet. */
export type LifetimeChoice = {
  /** Days as in the list, "0" for a room without an end, or "duration" for what the three say. */
  readonly ends: string;
  readonly days: number;
  readonly hours: number;
  readonly minutes: number;
  /** Its people delete it when it ends. Otherwise what was said can still be read. */
  readonly destruct: boolean;
};

export const LIFETIMES = [
  ['0', 'Never'],
  ['1', 'After 1 day'],
  ['3', 'After 3 days'],
  ['7', 'After 7 days'],
  ['duration', 'Choose a duration'],
] as const;

/** No room with an end lasts longer. */
export const MOST_DAYS = 30;
const DAY_SECONDS = 24 * 60 * 60;

export const FIRST_CHOICE: LifetimeChoice = { ends: '0', days: 0, hours: 2, minutes: 0, destruct: true };

export const changedLifetime = (choice: LifetimeChoice, change: Partial<LifetimeChoice>): LifetimeChoice => {
  const next = { ...choice, ...change };
  return next.days < MOST_DAYS ? next : { ...next, hours: 0, minutes: 0 };
};

/** Null for a room without an end. */
export function lifetimeSeconds({ ends, days, hours, minutes }: LifetimeChoice): Seconds | null {
  if (ends === 'duration') return days * DAY_SECONDS + hours * 3600 + minutes * 60;
  return Number(ends) * DAY_SECONDS || null;
}

export const willSelfDestruct = (choice: LifetimeChoice): boolean =>
  choice.destruct && lifetimeSeconds(choice) !== null;

/** What speaks against the room's lifetime, or null. */
export const roomLifetimeProblem = (choice: LifetimeChoice): string | null =>
  lifetimeSeconds(choice) === 0 ? 'Choose at least one minute for the room lifetime.' : null;

export function lifetimeSummary(choice: LifetimeChoice, now: Seconds): string {
  const lifetime = lifetimeSeconds(choice);
  if (!lifetime) return 'Choose at least one minute.';
  const { days, hours, minutes } = partsOf(lifetime);
  const parts = [count(days, 'day'), count(hours, 'hour'), count(minutes, 'minute')];
  return `${choice.destruct ? 'Self-destructs' : 'Ends'} ${formatRoomTime(now + lifetime)} (${parts.join(', ')} from creation).`;
}
