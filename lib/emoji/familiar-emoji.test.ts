/*
 * Checks the tables of familiar emoji after they were built: their size, the form of their search
 * words, the lookup of pictures and titles, and the skin tones. The counts are fixed numbers, so
 * adding or removing an emoji means changing them here too.
 */
import { expect, test } from 'vitest';
import {
  FAMILIAR_EMOJI,
  FAMILIAR_PICTURES,
  familiarDefinition,
  familiarPicture,
  withSkinTone,
} from './familiar-emoji.ts';

test('each emoji has a picture and a unique name', () => {
  // 124 lines and 9 brands make 133 emoji. The 6 hands add five tones each, so there are 133 + 30
  // = 163 pictures.
  expect(new Set(FAMILIAR_EMOJI.map(({ emoji }) => emoji)).size).toBe(133);
  expect(new Set(FAMILIAR_PICTURES.map(({ slug }) => slug)).size).toBe(163);
  for (const { title, keywords } of FAMILIAR_EMOJI) {
    // Keywords are lower-case words with single spaces between them, and they begin with the whole
    // title. The added blank keeps a title from matching merely the start of a longer word.
    expect(keywords).toMatch(/^[a-z]+( [a-z]+)*$/);
    expect(`${keywords} `.startsWith(`${title.toLowerCase()} `), title).toBe(true);
  }
});

// The picture depends on the skin tone, but the title does not: the definition is looked up with
// the tone removed. Both lookups ignore the selector, so the two forms of the peace sign agree.
test.each([
  ['✌️', 'peace', 'Peace'],
  ['✌', 'peace', 'Peace'],
  ['❤', 'heart', 'Heart'],
  ['👍🏽', 'thumbs-up-tone3', 'Thumbs up'],
  ['🙄', 'eye-roll', 'Eye roll'],
  ['💡', 'idea', 'Light bulb'],
  [':tv_quendle_rooms:', 'tv-quendle-rooms', 'Quendle Rooms'],
  ['👨‍👩‍👧', undefined, undefined],
  [':tv_nobody:', undefined, undefined],
])('%s is drawn as %s and called %s', (emoji, picture, title) => {
  expect([familiarPicture(emoji), familiarDefinition(emoji)?.title]).toEqual([picture, title]);
});

// Tone 0 returns the text untouched, selector included, while a real tone is added to the form
// without it. An index outside the six entries, or a fraction, finds no modifier and throws, even
// for an emoji that has no tones.
test('only hands have skin tones, and lose the selector with them', () => {
  expect(withSkinTone('✌️', 2)).toBe('✌🏼');
  expect(withSkinTone('✌️', 0)).toBe('✌️');
  expect(withSkinTone('❤️', 3)).toBe('❤️');
  for (const tone of [6, -1, 1.5]) expect(() => withSkinTone('👍', tone)).toThrow('Unknown skin tone');
});
