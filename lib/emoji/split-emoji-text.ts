import { emojiPicture } from './emoji-picture.ts';
import { FAMILIAR_EMOJI } from './familiar-emoji.ts';

/** A piece of plain text, or one emoji with a picture. */
export type EmojiRun = { readonly text: string; readonly isPicture: boolean };

const brands = FAMILIAR_EMOJI.filter(({ kind }) => kind === 'custom').map(({ emoji }) => emoji);
const BRAND = new RegExp(`(${brands.join('|')})`);
/** Finding the ends of characters takes time, so only words with an emoji are searched. */
const WORDS_BEYOND_ASCII = /([^\p{ASCII}]+)/u;
const MAY_HOLD_PICTURES = /[\p{Extended_Pictographic}₿]/u;
let characters: Intl.Segmenter | null = null;

/** An emoji without a picture of its own, such as a family, stays whole in the text beside it. */
export function splitFamiliar(text: string): readonly EmojiRun[] {
  const runs: { text: string; readonly isPicture: boolean }[] = [];
  for (const part of text.split(BRAND).flatMap(charactersOf)) {
    const last = runs.at(-1);
    if (emojiPicture(part)) runs.push({ text: part, isPicture: true });
    else if (last && !last.isPicture) last.text += part;
    else runs.push({ text: part, isPicture: false });
  }
  return runs;
}

function charactersOf(part: string): readonly string[] {
  characters ??= new Intl.Segmenter('en', { granularity: 'grapheme' });
  const segmenter = characters;
  return part
    .split(WORDS_BEYOND_ASCII)
    .filter(Boolean)
    .flatMap((word) =>
      MAY_HOLD_PICTURES.test(word) ? Array.from(segmenter.segment(word), ({ segment }) => segment) : [word],
    );
}
