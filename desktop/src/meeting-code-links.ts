import { PASSWORD_WORDS } from '../../lib/words/word-list.ts';

/** Eight symbols in either case, together or as 3-3-2. I, L, O and U are none: they are mistaken for others. */
const MEETING_CODE = /^(?:[0-9A-HJKMNP-TV-Z]{8}|[0-9A-HJKMNP-TV-Z]{3}-[0-9A-HJKMNP-TV-Z]{3}-[0-9A-HJKMNP-TV-Z]{2})$/i;

/** The address at which the page opens a meeting code, or null when the link is not exactly one. */
export function meetingCodeTarget(url: URL, { home, publicHost }: { home: string; publicHost: string }): string | null {
  const code = codeIn(url, publicHost);
  if (url.search || code === undefined || !MEETING_CODE.test(code)) return null;
  const target = `${home}?c=${code.replaceAll('-', '').toUpperCase()}`;
  if (!url.hash) return target;
  const words = passwordWordsIn(url.hash);
  return words && `${target}#${words}`;
}

/** The four words of a fragment that holds a meeting code's password, or null. */
export function passwordWordsIn(fragment: string): string | null {
  if (!/^#[a-z]+(?:-[a-z]+){3}$/.test(fragment)) return null;
  const words = fragment.slice(1);
  return words.split('-').every((word) => PASSWORD_WORDS.has(word)) ? words : null;
}

function codeIn({ protocol, host, pathname }: URL, publicHost: string): string | undefined {
  if (protocol === 'https:' && host === publicHost && pathname.startsWith('/c/')) return pathname.slice(3);
  if (protocol === 'quendle:' && host === 'c') return pathname.slice(1);
  return undefined;
}
