import { COMMUNITY_EMOJI, OWN_EMOJI } from '../../../lib/emoji/custom-emoji.ts';
import { emojiPicture } from '../../../lib/emoji/emoji-picture.ts';
import { communityPicture } from './community-pictures.ts';
import { Picture } from './picture.tsx';

/** How wide pictures are shown, in pixels. */
const SIZES = { inline: 32, picker: 44, sticker: 112 } as const;

type EmojiProps = {
  /** An emoji, or a shortcode. */
  readonly text: string;
  readonly use?: keyof typeof SIZES;
};

/** One emoji. What has no picture here comes from the system's font. */
export function Emoji({ text, use = 'inline' }: EmojiProps) {
  const picture = emojiPicture(text);
  if (picture) {
    // The text lies under its picture: it is what one copies, and what stands there until the picture has come. Finding
    // fonts for a hundred of them would hold up the picker, where nobody copies.
    const isChoice = use === 'picker';
    return (
      <span class="familiarEmoji" role="img" aria-label={picture.title}>
        {!isChoice && text}
        <Picture {...filesAt(picture.path)} alt={isChoice ? text : ''} />
      </span>
    );
  }
  const own = OWN_EMOJI.get(text);
  if (own) {
    return (
      <span class="communityEmoji originalEmoji" role="img" aria-label={own}>
        <Picture {...filesAt(`chat-art/${text.slice(':qd_'.length, -1)}`)} />
      </span>
    );
  }
  const community = COMMUNITY_EMOJI.get(text);
  if (!community) return <span>{text}</span>;
  const { badge, ...files } = communityPicture(text);
  return (
    <span class={`communityEmoji ${text.slice(1, -1)}`} role="img" aria-label={community}>
      <Picture {...files} sizes={`${SIZES[use]}px`} />
      {badge && <Emoji text={badge} />}
    </span>
  );
}

function filesAt(path: string) {
  const stem = import.meta.env.BASE_URL + path;
  return { webp: `${stem}.webp`, png: `${stem}.png` };
}
