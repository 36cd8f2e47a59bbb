import { COMMUNITY_EMOJI, OWN_EMOJI } from '../../../../lib/emoji/custom-emoji.ts';
import {
  FAMILIAR_EMOJI,
  familiarDefinition,
  familiarPicture,
  withSkinTone,
} from '../../../../lib/emoji/familiar-emoji.ts';
import { EMOJI_NAMES } from './emoji-names.ts';
import { guessEmojiCategory } from './guess-category.ts';

/** One button of the picker. */
export type EmojiChoice = {
  /** What is written or sent. */
  readonly emoji: string;
  readonly name: string;
  /** The words by which it is found. Its name is among them. */
  readonly words: string;
  readonly category: string;
};

export type EmojiCollection = 'familiar' | 'recents' | 'tavrick' | 'characters' | 'more';

export type EmojiSearch = {
  readonly collection: EmojiCollection;
  readonly query: string;
  /** Empty for all. */
  readonly category: string;
  /** The colour of hands, from 0 to 5. */
  readonly tone: number;
  readonly recents: readonly EmojiChoice[];
};

const characters: readonly EmojiChoice[] = [...OWN_EMOJI, ...COMMUNITY_EMOJI].map(([emoji, words]) => ({
  emoji,
  name: words,
  words,
  category: 'Characters',
}));

const more: readonly EmojiChoice[] = EMOJI_NAMES.split('\n').map((line) => {
  const space = line.indexOf(' ');
  const [emoji, name] = [line.slice(0, space), line.slice(space + 1)];
  const words = emoji === '🤦' ? `facepalm head against wall frustrated ${name}` : name;
  return { emoji, name, words, category: guessEmojiCategory(emoji, name) };
});

/** The emoji to show. With a query, those that match in all collections, each once. */
export function findEmoji({ collection, query, category, tone, recents }: EmojiSearch): readonly EmojiChoice[] {
  const wanted = query.trim().toLocaleLowerCase();
  const familiar = FAMILIAR_EMOJI.map((definition) => ({
    ...choiceOf(definition),
    emoji: withSkinTone(definition.emoji, tone),
  }));
  const collections: Readonly<Record<EmojiCollection, readonly EmojiChoice[]>> = {
    familiar: familiar.filter((choice) => choice.category !== 'tavrick'),
    tavrick: familiar.filter((choice) => choice.category === 'tavrick'),
    recents,
    characters,
    more,
  };
  return (wanted ? [...familiar, ...characters, ...more] : collections[collection]).filter(
    (choice) =>
      (!category || choice.category === category) &&
      `${choice.emoji} ${choice.words}`.toLocaleLowerCase().includes(wanted),
  );
}

/** Describes an emoji that was chosen earlier. Null for one that the picker does not know. */
export function describeEmoji(emoji: string): EmojiChoice | null {
  const definition = familiarPicture(emoji) ? familiarDefinition(emoji) : undefined;
  if (definition) return { ...choiceOf(definition), emoji };
  return [...characters, ...more].find((choice) => choice.emoji === emoji) ?? null;
}

const choiceOf = ({ emoji, title, keywords, category }: (typeof FAMILIAR_EMOJI)[number]): EmojiChoice => ({
  emoji,
  name: title,
  words: keywords,
  category,
});
