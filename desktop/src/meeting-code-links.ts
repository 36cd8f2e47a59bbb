import { normaliseMeetingCode } from '../../lib/words/meeting-code.ts';
import { passwordWordsIn } from '../../lib/words/password-words.ts';

/** The address at which the page opens a meeting code, or null when the link is not exactly one. */
export function meetingCodeTarget(url: URL, { home, publicHost }: { home: string; publicHost: string }): string | null {
  const code = normaliseMeetingCode(codeIn(url, publicHost));
  if (url.search || !code) return null;
  const target = `${home}?c=${code}`;
  if (!url.hash) return target;
  const words = passwordWordsIn(url.hash);
  return words && `${target}#${words}`;
}

function codeIn({ protocol, host, pathname }: URL, publicHost: string): string {
  if (protocol === 'https:' && host === publicHost && pathname.startsWith('/c/')) return pathname.slice(3);
  if (protocol === 'quendle:' && host === 'c') return pathname.slice(1);
  return '';
}
