/** How a name looks to a reader. People may choose any name, in any letters. */
export type NameLook = {
  /** The visible text of the name, without any key that its owner has written into it. Empty when nothing is visible. */
  readonly text: string;
  /** The same text for all names that look the same. */
  readonly seen: string;
  /** Some of its letters imitate others. */
  readonly isDisguised: boolean;
};

const UNSEEN = /[\p{Default_Ignorable_Code_Point}\u2800]/gu;
/** Accents, and characters that look like an accent by themselves. */
const ACCENTS = /[\p{Script=Inherited}\u02b0-\u02ff]/gu;
const SIGNS = /[^\p{L}\p{N}\p{M}]/gu;

/** Alphabets that are never mixed within one word. */
const ALPHABETS = [/\p{Script=Latin}/u, /\p{Script=Cyrillic}/u, /\p{Script=Greek}/u, /\p{Script=Armenian}/u];
/** Scripts whose letters look like Latin capitals. Few people write their names in them. */
const LIKE_LATIN = /[\p{Script=Cherokee}\p{Script=Lisu}\p{Script=Coptic}]/u;

/** Each letter with the letters that look like it, as a capital or a small one. */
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

/** Names are checked again and again, so the results are kept. */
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

/** Most names are like this, and a room or a list of people may have thousands. */
const PLAIN = /^[ -~]*$/;

/** Null for a name that may contain a key or has no letter. */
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

/** The program shows the key beside a name that is not clear, so people may not write one there themselves. */
function withoutKey(name: string): string {
  if (!lettersOf(name).includes(KEY)) return name;
  const letters = [...name];
  const from = letters.findIndex(
    (letter, at) => (at === 0 || GAP.test(letter)) && lettersOf(letters.slice(at).join('')).startsWith(KEY),
  );
  return from < 0 ? name : letters.slice(0, from).join('').trim();
}
