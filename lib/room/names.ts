/** Counted in code points. */
export const MAX_DISPLAY_NAME_LENGTH = 32;

/**
 * The one rule for every name that is shown or stored: of people, rooms, boards and projects. White space becomes single
 * blanks, and invisible characters go, with which one name could pass for another.
 */
export function sanitiseDisplayName(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  const text = value.replace(/\s+/gu, ' ').replace(/\p{C}/gu, '').replace(/\s+/gu, ' ').trim();
  return [...text].slice(0, MAX_DISPLAY_NAME_LENGTH).join('').trim() || null;
}
