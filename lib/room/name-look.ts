/** How a name looks to people. Anybody can call themselves anything, in any letters. */
export type NameLook = {
  /** What is shown of it: all but a key that somebody has written into it. Empty when nothing can be seen. */
  readonly text: string;
  /** The same for names that look the same. */
  readonly seen: string;
  /** It is made of letters that are there to look like others. */
  readonly isDisguised: boolean;
};

const UNSEEN = /[\p{Default_Ignorable_Code_Point}\u2800]/gu;
/** Accents, and the signs that look like one by themselves. */
const ACCENTS = /[\p{Script=Inherited}\u02b0-\u02ff]/gu;
const SIGNS = /[^\p{L}\p{N}\p{M}]/gu;

/** Alphabets of which nobody uses two in one word. */
const ALPHABETS = [/\p{Script=Latin}/u, /\p{Script=Cyrillic}/u, /\p{Script=Greek}/u, /\p{Script=Armenian}/u];
/** Their letters look like Latin capitals, and few people write their names in them. */
const LIKE_LATIN = /[\p{Script=Cherokee}\p{Script=Lisu}\p{Script=Coptic}]/u;

/** Each letter with those that look like it, as a capital or a small one. */
const ALIKE = [
  'aаαɑ',
  'bвβ',
  'cсϲ',
  'dԁ',
  'eеε',
  'gɡ',
  'hнһη',
  'jјϳ',
  'kкκ',
  'liіıιӏ1',
  'mмμ',
  'nνո',
  'oоοօ0',
  'pрρ',
  'qԛ',
  'sѕ',
  'tтτ',
  'uս',
  'wԝ',
  'xхχ',
  'yуυ',
  'zζ',
];
const LATIN = new Map(ALIKE.flatMap(([letter = '', ...others]) => others.map((other) => [other, letter] as const)));
const LOOKS_LATIN = new RegExp(`[${[...LATIN.keys()].join('')}]`, 'gu');

/** Names are looked at again and again. */
const known = new Map<string, NameLook>();
const MOST_KNOWN = 10_000;

export function lookOf(name: string): NameLook {
  const before = known.get(name);
  if (before) return before;
  const look = (PLAIN.test(name) && lookOfPlain(name)) || lookOfAny(name);
  if (known.size >= MOST_KNOWN) known.clear();
  known.set(name, look);
  return look;
}

/** Most names are such, and a room or a list of people may hold thousands. */
const PLAIN = /^[ -~]*$/;

/** Null for one in which a key may stand, or no letter. */
function lookOfPlain(name: string): NameLook | null {
  const seen = alike(name.replace(/[^a-z0-9]/gi, ''));
  return seen === '' || seen.includes(KEY) ? null : { text: name, seen, isDisguised: false };
}

function lookOfAny(name: string): NameLook {
  const text = withoutKey(name);
  const whole = text.normalize('NFKC').replace(UNSEEN, '').replace(/\s/gu, '');
  return {
    text: whole === '' ? '' : text,
    seen: lettersOf(text) || whole,
    isDisguised: LIKE_LATIN.test(text) || wordsOf(text).some(isMixed),
  };
}

const lettersOf = (text: string) =>
  alike(text.normalize('NFKD').replace(UNSEEN, '').replace(ACCENTS, '').replace(SIGNS, ''));

const alike = (letters: string) =>
  letters
    .toLowerCase()
    .replace(LOOKS_LATIN, (letter) => LATIN.get(letter) ?? letter)
    .replaceAll('rn', 'm')
    .replaceAll('vv', 'w');

const wordsOf = (text: string) =>
  text
    .normalize('NFKC')
    .replace(UNSEEN, '')
    .split(/[^\p{L}\p{M}]+/u);
const isMixed = (word: string) => ALPHABETS.filter((alphabet) => alphabet.test(word)).length > 1;

const KEY = 'npub';
const GAP = /[^\p{L}\p{N}]|\p{Default_Ignorable_Code_Point}/u;

/** Beside a name that is not clear stands its key: nobody else may put one there. */
function withoutKey(name: string): string {
  if (!lettersOf(name).includes(KEY)) return name;
  const letters = [...name];
  const from = letters.findIndex(
    (letter, at) => (at === 0 || GAP.test(letter)) && lettersOf(letters.slice(at).join('')).startsWith(KEY),
  );
  return from < 0 ? name : letters.slice(0, from).join('').trim();
}
