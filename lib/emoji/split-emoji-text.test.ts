/*
 * Checks that a text is cut into plain runs and pictures without losing a character. The helper
 * puts pictures in brackets, so the order and the borders of the runs can be read from the
 * expected lists.
 */
import { expect, test } from 'vitest';
import { MORE_PICTURES } from './emoji-picture.ts';
import { FAMILIAR_PICTURES } from './familiar-emoji.ts';
import { splitFamiliar } from './split-emoji-text.ts';

/** The result has pictures in brackets. */
const split = (text: string) => splitFamiliar(text).map((run) => (run.isPicture ? `[${run.text}]` : run.text));

// A joined sequence such as the mended heart is one character without a picture, so it must not be
// cut into a heart and a rest. Neighbouring plain pieces are merged into one run, and the empty
// text gives no runs at all.
test.each([
  ['', []],
  ['nothing to see', ['nothing to see']],
  ['go 👍🏽!', ['go ', '[👍🏽]', '!']],
  ['✌️✌', ['[✌️]', '[✌]']],
  ['👨‍👩‍👧 and 🇨🇭 and ❤️', ['👨‍👩‍👧 and 🇨🇭 and ', '[❤️]']],
  ['1️⃣ é👍é 茶👍', ['1️⃣ é', '[👍]', 'é 茶', '[👍]']],
  ['no heart: ❤️‍🩹', ['no heart: ❤️‍🩹']],
  ['by :tv_quendle: and :TV_QUENDLE:', ['by ', '[:tv_quendle:]', ' and :TV_QUENDLE:']],
  [':tv_quendle_rooms:', ['[:tv_quendle_rooms:]']],
])('"%s" is cut at its pictures', (text, runs) => expect(split(text)).toEqual(runs));

// This includes the skin tones and the brands. The letter in front proves that a picture is found
// without a blank before it.
test('every picture is found in a text', () => {
  for (const { emoji } of [...FAMILIAR_PICTURES, ...MORE_PICTURES])
    expect(split(`a${emoji}`)).toEqual(['a', `[${emoji}]`]);
});
