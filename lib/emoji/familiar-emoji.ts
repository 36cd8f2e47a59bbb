import { BRANDS, type EmojiCategory, FAMILIAR_LINES, TITLES } from './familiar-emoji-data.ts';

/** An everyday emoji for which the program has a picture of its own. */
export type EmojiDefinition = {
  /** A brand's mark has a shortcode instead. */
  readonly emoji: string;
  /** The name of its picture. */
  readonly slug: string;
  readonly title: string;
  readonly keywords: string;
  readonly category: EmojiCategory;
  /** It exists in five skin tones. */
  readonly toneable: boolean;
  readonly kind?: 'symbol' | 'custom';
};

/** None, then from light to dark. */
const SKIN_TONES = ['', '\u{1f3fb}', '\u{1f3fc}', '\u{1f3fd}', '\u{1f3fe}', '\u{1f3ff}'] as const;
const SKIN_TONE = /[\u{1f3fb}-\u{1f3ff}]/u;

export const FAMILIAR_EMOJI: readonly EmojiDefinition[] = [
  ...FAMILIAR_LINES.flatMap(([category, lines]) => lines.split('\n').map((line) => defineEmoji(category, line))),
  ...BRANDS.map(defineBrand),
];
const definitions = new Map(FAMILIAR_EMOJI.map((definition) => [bare(definition.emoji), definition]));

/** One for each definition, then the hands in their five skin tones. */
export const FAMILIAR_PICTURES = [
  ...FAMILIAR_EMOJI.map(({ emoji, slug }) => ({ emoji, baseEmoji: emoji, slug, tone: 0 })),
  ...FAMILIAR_EMOJI.filter(({ toneable }) => toneable).flatMap(({ emoji, slug }) =>
    [1, 2, 3, 4, 5].map((tone) => ({
      emoji: withSkinTone(emoji, tone),
      baseEmoji: emoji,
      slug: `${slug}-tone${tone}`,
      tone,
    })),
  ),
];
const pictures = new Map(FAMILIAR_PICTURES.map(({ emoji, slug }) => [bare(emoji), slug]));

/** The name of the emoji's picture. */
export const familiarPicture = (emoji: string): string | undefined => pictures.get(bare(emoji));

/** The definition of an emoji in any skin tone. */
export const familiarDefinition = (emoji: string): EmojiDefinition | undefined =>
  definitions.get(bare(emoji).replace(SKIN_TONE, ''));

/** Returns emoji without skin tones unchanged. */
export function withSkinTone(emoji: string, tone: number): string {
  const modifier = SKIN_TONES[tone];
  if (modifier === undefined) throw new RangeError('Unknown skin tone');
  return modifier && definitions.get(bare(emoji))?.toneable ? bare(emoji) + modifier : emoji;
}

/** Removes the selector for a coloured picture, which only some programs write. */
function bare(emoji: string): string {
  return emoji.replaceAll('\ufe0f', '');
}

function defineEmoji(category: EmojiCategory, line: string): EmojiDefinition {
  const [emoji = '', slug = '', ...words] = line.trim().split(' ');
  const title = TITLES.get(slug) ?? slug.charAt(0).toUpperCase() + slug.slice(1).replaceAll('-', ' ');
  return {
    emoji,
    slug,
    title,
    keywords: [title.toLowerCase(), ...words].join(' '),
    category,
    toneable: category === 'Hands',
    ...(emoji === '₿' && { kind: 'symbol' }),
  };
}

function defineBrand(title: string): EmojiDefinition {
  const name = title.toLowerCase();
  return {
    emoji: `:tv_${name.replaceAll(' ', '_')}:`,
    slug: `tv-${name.replaceAll(' ', '-')}`,
    title,
    keywords: `${name} tavrick brand logo ${name}`,
    category: 'tavrick',
    toneable: false,
    kind: 'custom',
  };
}
