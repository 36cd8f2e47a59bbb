import type { Seconds } from '../../../../lib/flow/clock.ts';

/** How near a room's end is. From `final` on, a minute or less is left. */
export type EndStage = 'green' | 'amber' | 'red' | 'final' | 'gone';

export type RoomEnding = {
  /** It goes by this device's clock. */
  readonly endsAt: Seconds;
  readonly startsAt?: Seconds | undefined;
  /** Its members' devices delete it then. */
  readonly destruct: boolean;
};

type RoomCountdown = {
  readonly stage: EndStage;
  readonly text: string;
  /** The text for screen readers: it changes with the minute, not with the second, once seconds are shown. */
  readonly spoken: string;
};

type KnownEnd = Pick<RoomEnding, 'startsAt'> & {
  readonly endsAt?: Seconds | null | undefined;
  readonly destruct?: boolean | undefined;
};

/** Null for a room that was given no end. */
export const endingOf = ({ endsAt, startsAt, destruct = false }: KnownEnd): RoomEnding | null =>
  endsAt ? { endsAt, startsAt, destruct } : null;

const MINUTE = 60;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

export function roomCountdown(ending: RoomEnding, now: Seconds): RoomCountdown {
  const { endsAt, destruct } = ending;
  const left = endsAt - now;
  const stage = selfDestructUrgency(left, lifetimeOf(ending));
  if (stage === 'gone') {
    const text = destruct ? 'Self-destructed' : 'Ended';
    return { stage, text, spoken: text };
  }
  const will = destruct ? 'Self-destructs' : 'Ends';
  const inMinutes = `under ${count(Math.ceil(left / MINUTE), 'minute')}`;
  const spoken = stage === 'red' || stage === 'final' ? inMinutes : spokenDuration(left);
  return { stage, text: `${will} in ${countdownShortText(left, stage)}`, spoken: `${will} in ${spoken}` };
}

/** Null when the room’s beginning is unknown. */
export function lifetimeOf({ endsAt, startsAt }: RoomEnding): number | null {
  return startsAt !== undefined && startsAt < endsAt ? endsAt - startsAt : null;
}

/** A room that lasts an hour is not near its end from the first minute on. */
function selfDestructUrgency(secondsLeft: number, lifetime: Seconds | null): EndStage {
  const whole = lifetime ?? Number.POSITIVE_INFINITY;
  if (secondsLeft <= 0) return 'gone';
  if (secondsLeft <= MINUTE) return 'final';
  if (secondsLeft <= Math.min(HOUR, whole / 20)) return 'red';
  return secondsLeft <= Math.min(DAY, whole / 4) ? 'amber' : 'green';
}

/** Such as "3 days", "1 day 5 h", "2 h 0 m" and, near the end, "4:30". */
function countdownShortText(secondsLeft: number, stage: EndStage): string {
  const { days, hours, minutes, seconds, all } = partsOf(secondsLeft);
  if (stage !== 'green' && stage !== 'amber') return `${Math.floor(all / MINUTE)}:${twoDigits(seconds)}`;
  if (days >= 2) return count(days, 'day');
  if (days === 1) return hours > 0 ? `1 day ${hours} h` : '1 day';
  return hours > 0 ? `${hours} h ${minutes} m` : `${Math.max(1, minutes)} m`;
}

/** Such as "1 day 1 hour" and "4 minutes 30 seconds". */
export function spokenDuration(secondsLeft: number): string {
  const { days, hours, minutes, seconds } = partsOf(secondsLeft);
  const both = (first: string, number: number, unit: string) =>
    number > 0 ? `${first} ${count(number, unit)}` : first;
  if (days >= 2) return count(days, 'day');
  if (days === 1) return both('1 day', hours, 'hour');
  if (hours > 0) return both(count(hours, 'hour'), minutes, 'minute');
  if (minutes >= 5) return count(minutes, 'minute');
  return minutes > 0 ? both(count(minutes, 'minute'), seconds, 'second') : count(seconds, 'second');
}

export function partsOf(secondsLeft: number) {
  const all = Math.max(0, Math.ceil(secondsLeft));
  return {
    all,
    days: Math.floor(all / DAY),
    hours: Math.floor((all % DAY) / HOUR),
    minutes: Math.floor((all % HOUR) / MINUTE),
    seconds: all % MINUTE,
  };
}

export const twoDigits = (number: number): string => String(number).padStart(2, '0');

export const count = (number: number, unit: string): string => `${number} ${unit}${number === 1 ? '' : 's'}`;
