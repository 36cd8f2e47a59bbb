import { familiarDefinition, familiarPicture } from './familiar-emoji.ts';

/** Quick reactions that are not among the familiar emoji. Their pictures are by the same artist, in a folder of their own. */
export const MORE_PICTURES = [
  { emoji: '🤦', slug: 'facepalm', title: 'Facepalm' },
  { emoji: '👀', slug: 'eyes', title: 'Eyes' },
  { emoji: '💯', slug: 'hundred-points', title: 'Hundred points' },
] as const;

export type EmojiPicture = {
  /** Relative to the page's own address. The picture exists as WebP and as PNG. */
  readonly path: string;
  readonly title: string;
};

export function emojiPicture(emoji: string): EmojiPicture | null {
  const familiar = familiarPicture(emoji);
  if (familiar) return { path: `emoji/${familiar}`, title: familiarDefinition(emoji)?.title ?? emoji };
  const more = MORE_PICTURES.find((each) => each.emoji === emoji);
  return more ? { path: `emoji-more/${more.slug}`, title: more.title } : null;
}
