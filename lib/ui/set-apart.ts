/** Letters that are written from right to left. */
const FROM_THE_RIGHT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc\u{10800}-\u{10fff}\u{1e800}-\u{1efff}]/u;

/**
 * A name for the middle of a sentence that is plain text, such as a question; elements have `<bdi>` for it. Otherwise a name that is written
 * from right to left pulls signs, numbers and other names beside it to its wrong side.
 */
export const setApart = (name: string): string => (FROM_THE_RIGHT.test(name) ? `\u2068${name}\u2069` : name);
