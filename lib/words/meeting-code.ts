/** Eight symbols in either case, together or as 3-3-2. I, L, O and U are none: they are mistaken for others. */
const MEETING_CODE = /^(?:[0-9A-HJKMNP-TV-Z]{8}|[0-9A-HJKMNP-TV-Z]{3}-[0-9A-HJKMNP-TV-Z]{3}-[0-9A-HJKMNP-TV-Z]{2})$/i;
const LONGEST_TYPED = 64;

/** As people read it, and read it out. */
export const formatMeetingCode = (code: string): string => `${code.slice(0, 3)}-${code.slice(3, 6)}-${code.slice(6)}`;

/** A typed code in upper case and without hyphens, or null. */
export function normaliseMeetingCode(text: string): string | null {
  const code = text.length <= LONGEST_TYPED ? text.trim() : '';
  return MEETING_CODE.test(code) ? code.replaceAll('-', '').toUpperCase() : null;
}
