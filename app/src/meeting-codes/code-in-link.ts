import { readLink } from '../../../lib/home-node/any-link.ts';
import { passwordWordsIn } from '../../../lib/words/password-words.ts';
import type { OpenedCode } from './join-code-sheet.tsx';

/** The page that opens codes, on any host. Others may have a field of that name, too. */
const PAGE = '/j/';

/** The meeting code for which an address stands, or null. Where a room's link stands in it as well, that is meant. */
export function codeInLink(link: string): OpenedCode | null {
  const url = URL.parse(link);
  const code = url?.searchParams.get('c');
  if (url?.pathname !== PAGE || !code || readLink(link)) return null;
  return { code, words: passwordWordsIn(url.hash) };
}
