const DATE = /^\d{4}-\d\d-\d\d$/;
/** Engines take years before this one for some of our time. */
const FIRST_YEAR = '0100';

/** Whether there is such a day. */
export function isCalendarDate(text: string): boolean {
  if (!DATE.test(text) || text.slice(0, 4) < FIRST_YEAR) return false;
  const noon = new Date(`${text}T12:00:00Z`);
  // some days that do not exist are read as days of the next month
  return !Number.isNaN(noon.getTime()) && noon.toISOString().slice(0, text.length) === text;
}
