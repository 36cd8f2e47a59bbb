const LONGEST = 100;
/** Invisible characters, which could make two names look the same. */
const HIDDEN = /[\u200b\u200c\u200e\u200f\u202a-\u202e\u2060-\u2064\u2066-\u2069\ufeff\u00ad\u061c\u180e]/u;
const UNPRINTABLE = /[\p{Cc}\p{Cs}\p{Cn}\p{Co}\p{Zl}\p{Zp}]/u;
const MARKS_IN_A_ROW = /\p{M}{5}/u;
const SOMETHING_TO_SEE = /[\p{L}\p{N}\p{S}\p{P}]/u;
const OTHER_SPACE = /[^\S ]|(?! )\p{Zs}/u;
const PICTURE = /\p{Extended_Pictographic}/u;
const JOINER = '\u200d';
const TAG = /[\u{e0020}-\u{e007f}]/u;
/** Flags of regions are a picture followed by tags. */
const TAGS_AFTER_PICTURE = 8;

/** Whether a name that a person has chosen can be shown unchanged. */
export function isDisplayName(text: unknown): text is string {
  if (typeof text !== 'string' || text !== text.trim()) return false;
  const letters = [...text];
  if (letters.length === 0 || letters.length > LONGEST) return false;
  if ([HIDDEN, UNPRINTABLE, MARKS_IN_A_ROW, OTHER_SPACE].some((forbidden) => forbidden.test(text))) return false;
  return (
    SOMETHING_TO_SEE.test(text) && letters.every((letter, index) => !/\p{Cf}/u.test(letter) || joins(letters, index))
  );
}

/** Invisible characters are allowed only within pictures. */
function joins(letters: readonly string[], index: number): boolean {
  const isPicture = (letter = '') => PICTURE.test(letter);
  if (letters[index] === JOINER) return isPicture(letters[index - 1]) || isPicture(letters[index + 1]);
  const before = letters.slice(Math.max(0, index - TAGS_AFTER_PICTURE), index);
  return TAG.test(letters[index] ?? '') && before.some(isPicture);
}
