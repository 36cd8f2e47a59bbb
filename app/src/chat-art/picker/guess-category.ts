/** As the picker lists them. */
export const GUESSED_CATEGORIES = [
  'Faces and hearts',
  'People and hands',
  'Animals and nature',
  'Food and drink',
  'Travel and places',
  'Activities',
  'Objects',
  'Symbols',
] as const;

/**
 * Derived from the list, so a misspelt category in the table below fails to compile.
 */
type GuessedCategory = (typeof GUESSED_CATEGORIES)[number];

/** The first whose words stand anywhere in an emoji's name. */
const WORDS: readonly (readonly [GuessedCategory, RegExp])[] = [
  ['Faces and hearts', /face|smiling|grinning|laughing|crying|cat with|heart|kiss/i],
  [
    'People and hands',
    /hand|finger|thumb|fist|palm|person|woman|man\b|people|family|boy|girl|baby|ear|nose|eye|foot|leg|arm|hair/i,
  ],
  [
    'Food and drink',
    /food|fruit|vegetable|bread|cake|cookie|drink|glass|cup|bottle|dish|rice|meat|cheese|egg|coffee|tea\b|pizza|burger|chocolate|candy/i,
  ],
  ['Animals and nature', /animal|bird|flower|tree|plant|sun|moon|cloud|rain|snow|star|leaf|fish|bug|spider|butterfly/i],
  ['Travel and places', /car|bus|train|ship|plane|boat|building|house|place|mountain|beach|city|road|hotel|bridge/i],
  ['Activities', /ball|sport|game|medal|trophy|musical|music|guitar|drum|violin|tennis|golf/i],
  ['Symbols', /sign|symbol|arrow|button|circle|square|triangle|number|digit|letter|keycap/i],
];
const ANIMAL = /^[\u{1f400}-\u{1f43f}]/u;

/**
 * The order of the table decides: a name such as "cat face" stops at 'Faces and hearts' before the
 * animal range is looked at.
 */
export function guessEmojiCategory(emoji: string, name: string): GuessedCategory {
  // The range helps where a name has no listed word: 🐢 "turtle" matches no pattern, but its code
  // point lies in the range.
  const found = WORDS.find(
    ([category, words]) => words.test(name) || (category === 'Animals and nature' && ANIMAL.test(emoji)),
  );
  // "key" matches nothing, so it becomes one of the 'Objects', which has no pattern of its own.
  return found?.[0] ?? 'Objects';
}
