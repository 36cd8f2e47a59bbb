import { randomBytes } from '../crypto/bytes.ts';
import { PASSWORD_WORDS } from './word-list.ts';

/** Four words open the link behind a meeting code. */
const WORDS = 4;
const LONGEST_TYPED = 256;

const areWords = (words: readonly string[]) =>
  words.length === WORDS && words.every((word) => PASSWORD_WORDS.has(word));

/** The words in a link's fragment, still joined by hyphens, or null. */
export function passwordWordsIn(fragment: string): string | null {
  if (!/^#[a-z]+(?:-[a-z]+){3}$/.test(fragment)) return null;
  const words = fragment.slice(1);
  return areWords(words.split('-')) ? words : null;
}

/** The typed words, joined by single spaces, which is the only form that opens a link. Null when they are invalid. */
export function normalisePasswordWords(text: string): string | null {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: everything outside ASCII is refused
  if (text.length > LONGEST_TYPED || !/^[\x00-\x7f]*$/.test(text)) return null;
  const words = text
    .toLowerCase()
    .split(/[\s,-]+/)
    .filter((word) => word !== '');
  return areWords(words) ? words.join(' ') : null;
}

/** Four random words. A place in the list takes eleven bits, so all words are equally likely. */
export function generatePasswordWords(): string {
  const list = [...PASSWORD_WORDS];
  const places = new Uint16Array(randomBytes(2 * WORDS).slice().buffer);
  return Array.from(places, (place) => list[place % list.length]).join(' ');
}

/** The words as the fragment of a link, after the "#". */
export const passwordFragment = (words: string): string => words.replaceAll(' ', '-');
