import type { Seconds } from '../../../lib/flow/clock.ts';
import { formatMeetingCode } from '../../../lib/words/meeting-code.ts';
import { passwordFragment } from '../../../lib/words/password-words.ts';

/** A little less than a week: clocks differ. */
const LONGEST_SECONDS = 7 * 86_400 - 60;

/** A code ends with its room, and after a week at the latest. */
export const meetingCodeExpiry = (endsAt: Seconds | null, now: Seconds): number =>
  Math.min(endsAt ?? Number.POSITIVE_INFINITY, now + LONGEST_SECONDS);

/** `words` stand behind the "#", which no server receives. Null leaves them out. */
export const meetingCodeLink = (base: string, code: string, words: string | null): string =>
  `${base}?c=${code}${words === null ? '' : `#${passwordFragment(words)}`}`;

type SharedCode = {
  readonly code: string;
  readonly link: string;
  /** Null for a code without any. */
  readonly words: string | null;
  readonly areApart: boolean;
};

/** What is copied for others, and what the person reads about that. */
export function meetingCodeShareText({ code, link, words, areApart }: SharedCode): { text: string; said: string } {
  if (words && !areApart) {
    return { text: link, said: 'Link copied. It joins in one tap, with the password words inside.' };
  }
  const text = `Meeting code ${formatMeetingCode(code)}: ${link}`;
  if (!words) return { text, said: 'Code and short link copied.' };
  return {
    text: `${text}\nPassword words: ${words}`,
    said: 'Code, short link and password words copied, on separate lines. Send the words separately from the code.',
  };
}
