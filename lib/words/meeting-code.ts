/** Eight characters in either case, together or as 3-3-2. I, L, O and U are not used, because people mistake them for others. */
const MEETING_CODE = /^(?:[0-9A-HJKMNP-TV-Z]{8}|[0-9A-HJKMNP-TV-Z]{3}-[0-9A-HJKMNP-TV-Z]{3}-[0-9A-HJKMNP-TV-Z]{2})$/i;
const LONGEST_TYPED = 64;

/** The form in which people see the code and read it out. */
export const formatMeetingCode = (code: string): string => `${code.slice(0, 3)}-${code.slice(3, 6)}-${code.slice(6)}`;

/** A typed code in upper case and without hyphens, or null. */
export function normaliseMeetingCode(text: string): string | null {
  const code = text.length <= LONGEST_TYPED ? text.trim() : '';
  return MEETING_CODE.test(code) ? code.replaceAll('-', '').toUpperCase() : null;
}
