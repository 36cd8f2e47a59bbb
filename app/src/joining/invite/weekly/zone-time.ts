/**
 * Time zones for engines without `Temporal`, such as Safari's. What the clocks of a zone show is a number here: the milliseconds
 * since 1970 that a clock in UTC would have counted when it shows the same.
 */

const DAY_MS = 24 * 60 * 60 * 1000;
const [HOUR_MS, MINUTE_MS, SECOND_MS] = [3_600_000, 60_000, 1000];

export const ownZone = (): string => new Intl.DateTimeFormat().resolvedOptions().timeZone;

/** The engine knows more names than it lists. */
export function isZone(name: string): boolean {
  if (!/^[a-z][\w+/-]{0,79}$/i.test(name)) return false;
  try {
    return Boolean(new Intl.DateTimeFormat(undefined, { timeZone: name }));
  } catch {
    return false;
  }
}

/** Reads texts such as "2026-01-05T20:00". Null for a date or a time that there is not. */
export function readShownTime(text: string): number | null {
  const time = /^\d{4}-\d\d-\d\dT\d\d:\d\d$/.test(text) ? Date.parse(`${text}Z`) : Number.NaN;
  // some engines take the 31st of February for a day in March
  return !Number.isNaN(time) && new Date(time).toISOString().startsWith(text) ? time : null;
}

/** What the clocks of the zone show at this moment. */
export const shownAt = (moment: number, zone: string): number => moment + aheadAt(moment, zone);

/**
 * When the clocks of the zone show this time: of two such moments the first. A time that the clocks skip counts as if they had not
 * been changed yet.
 */
export function momentOf(shown: number, zone: string): number {
  const before = shown - aheadAt(shown - DAY_MS, zone);
  const after = shown - aheadAt(shown + DAY_MS, zone);
  return [before, after].find((moment) => shownAt(moment, zone) === shown) ?? before;
}

/** By how much the clocks of the zone are ahead of UTC. */
function aheadAt(moment: number, zone: string): number {
  const parts = new Intl.DateTimeFormat('en-US', { timeZone: zone, timeZoneName: 'longOffset' }).formatToParts(moment);
  // such as "GMT+05:30", and "GMT" for none
  const offset = parts.find(({ type }) => type === 'timeZoneName')?.value ?? '';
  const [, sign, hours, minutes, seconds = 0] = /([+-])(\d\d):(\d\d)(?::(\d\d))?$/.exec(offset) ?? [];
  if (!sign) return 0;
  const size = Number(hours) * HOUR_MS + Number(minutes) * MINUTE_MS + Number(seconds) * SECOND_MS;
  return sign === '-' ? -size : size;
}
