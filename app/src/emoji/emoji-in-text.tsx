import { COMMUNITY_EMOJI, OWN_EMOJI } from '../../../lib/emoji/custom-emoji.ts';
import { emojiPicture } from '../../../lib/emoji/emoji-picture.ts';
import { splitFamiliar } from '../../../lib/emoji/split-emoji-text.ts';
import { Emoji } from './emoji.tsx';

const SHORTCODE = new RegExp(`(${[...COMMUNITY_EMOJI.keys(), ...OWN_EMOJI.keys()].join('|')})`);

/** Matches one emoji, also a flag, or a family of many characters. */
const ONE_EMOJI =
  /^(?:\p{RI}{2}|\p{Extended_Pictographic}[\uFE0F\p{EMod}]*(?:\u200D\p{Extended_Pictographic}[\uFE0F\p{EMod}]*)*)$/u;

const isShortcode = (text: string): boolean => COMMUNITY_EMOJI.has(text) || OWN_EMOJI.has(text);

/** Such a message is shown like a sticker. */
export const isLoneEmoji = (text: string): boolean =>
  isShortcode(text) || emojiPicture(text) !== null || ONE_EMOJI.test(text);

/** A text with its emoji as pictures. */
export const EmojiText = ({ text }: { readonly text: string }) => (
  <>
    {text
      .split(SHORTCODE)
      .flatMap((part) =>
        isShortcode(part)
          ? [<Emoji text={part} />]
          : splitFamiliar(part).map((run) => (run.isPicture ? <Emoji text={run.text} /> : run.text)),
      )}
  </>
);
