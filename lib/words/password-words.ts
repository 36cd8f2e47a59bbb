import { randomBytes } from '../crypto/bytes.ts';
import { PASSWORD_WORDS } from './word-list.ts';

/** Four words that open the link behind a meeting code. */
const WORDS = 4;
const LONGEST_TYPED = 256;

const areWords = (words: readonly string[]) =>
  words.length === WORDS && words.every((word) => PASSWORD_WORDS.has(word));

/** The words of a link's fragment, joined by hyphens as they stand there, or null. */
export function passwordWordsIn(fragment: string): string | null {
  if (!/^#[a-z]+(?:-[a-z]+){3}$/.test(fragment)) return null;
  const words = fragment.slice(1);
  return areWords(words.split('-')) ? words : null;
}

/** What somebody has typed, joined by single spaces: only in this form do the words open anything. Null when they are none. */
export function normalisePasswordWords(text: string): string | null {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: everything outside ASCII is refused
  if (text.length > LONGEST_TYPED || !/^[\x00-\x7f]*$/.test(text)) return null;
  const words = text
    .toLowerCase()
    .split(/[\s,-]+/)
    .filter((word) => word !== '');
  return areWords(words) ? words.join(' ') : null;
}

/** Four words by chance. A place takes eleven bits, so each word comes as often as any other. */
export function generatePasswordWords(): string {
  const list = [...PASSWORD_WORDS];
  const places = new Uint16Array(randomBytes(2 * WORDS).slice().buffer);
  return Array.from(places, (place) => list[place % list.length]).join(' ');
}

/** As they stand in a link, behind the "#". */
export const passwordFragment = (words: string): string => words.replaceAll(' ', '-');
