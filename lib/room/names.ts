/** In code points. */
export const MAX_DISPLAY_NAME_LENGTH = 32;

/**
 * The rule for every name that is shown or stored: of people, rooms, boards and projects. White space becomes single blanks.
 * Invisible characters are removed, because they would make two names look the same.
 */
export function sanitiseDisplayName(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  const text = value.replace(/\s+/gu, ' ').replace(/\p{C}/gu, '').replace(/\s+/gu, ' ').trim();
  return [...text].slice(0, MAX_DISPLAY_NAME_LENGTH).join('').trim() || null;
}
