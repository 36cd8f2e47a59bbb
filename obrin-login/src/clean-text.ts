/** Control characters, zero-width ones and those that turn the direction of writing. */
const INVISIBLE = /[\p{Cc}\u200b-\u200f\u2028-\u202e\u2066-\u2069]/gu;

/** Text of somebody else, made fit to be shown. Empty when there is none. */
export const cleanText = (value: unknown, most: number): string =>
  typeof value === 'string' ? value.replace(INVISIBLE, '').trim().slice(0, most) : '';
