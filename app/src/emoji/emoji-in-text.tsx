import { COMMUNITY_EMOJI, OWN_EMOJI } from '../../../lib/emoji/custom-emoji.ts';
import { splitFamiliar } from '../../../lib/emoji/split-emoji-text.ts';
import { Emoji } from './emoji.tsx';

const SHORTCODE = new RegExp(`(${[...COMMUNITY_EMOJI.keys(), ...OWN_EMOJI.keys()].join('|')})`);

/** Such a message is shown like a sticker. */
export const isShortcode = (text: string): boolean => COMMUNITY_EMOJI.has(text) || OWN_EMOJI.has(text);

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
