/*
 * Pins which texts count as a reaction. The lookup is an exact match in a set joined from the
 * general list, the hubs, the characters and the familiar emoji, so these cases guard the spelling
 * of each entry as much as its presence.
 */
import { expect, test } from 'vitest';
import { ALLOWED_EMOJI } from './allowed-emoji.ts';
import { isAllowedReactionEmoji } from './reaction-emoji.ts';

test('the list is complete', () => {
  // Comparing the length with the size of the set shows that no entry is listed twice.
  const listed = ALLOWED_EMOJI.split(' ');
  expect([listed.length, new Set(listed).size]).toEqual([5033, 5033]);
});

// The heart and the keycap show that a form without its selector can be an entry of its own.
// Nothing is normalised before the lookup.
test.each([
  ['a heart with its selector', '\u2764\ufe0f'],
  ['a heart without', '\u2764'],
  ['a hand in a colour', '✌🏼'],
  ['a family', '👨‍👩‍👧'],
  ['a keycap without its selector', '#\u20e3'],
  ['the newest', '\u{1fae9}'],
  ['a flag', '🇨🇶'],
  ['bitcoin', '₿'],
  ['a brand', ':tv_quendle:'],
  ['a character', ':qd_laugh:'],
  ['a hub', ':hub:'],
])('people can react with %s', (_what, emoji) => expect(isAllowedReactionEmoji(emoji)).toBe(true));

// The first three look right on screen but carry a selector that the table does not have in that
// place. The array fails the type test before the lookup, and a word such as toString finds
// nothing because a set does not look at inherited names.
test.each([
  ['a thumbs-up that only looks like the others', '👍\ufe0f'],
  ['the same for a picture of the program', '₿\ufe0f'],
  ['a hand with a selector before its colour', '✌\ufe0f🏼'],
  ['two emoji', '👍👍'],
  ['an emoji and a blank', '👍 '],
  ['a colour alone', '\u{1f3fb}'],
  ['hair alone', '\u{1f9b0}'],
  ['a digit', '1'],
  ['nothing', ''],
  ['a word', 'toString'],
  ['a shortcode in capitals', ':QD_LAUGH:'],
  ['an otter, who is a sticker alone', ':qd_otter-laugh:'],
  ['something that is no text', ['👍']],
])('people cannot react with %s', (_what, emoji) => expect(isAllowedReactionEmoji(emoji)).toBe(false));
