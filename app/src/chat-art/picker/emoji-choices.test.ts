/*
 * Checks what the picker offers: the collections and their sizes, the search across them, the
 * guessed categories and the list of recent emoji. The emoji come from the real lists, so the
 * counts change with them.
 */
import { expect, test } from 'vitest';
import { isAllowedReactionEmoji } from '../../../../lib/emoji/reaction-emoji.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createDeviceStore } from '../../records/stores.ts';
import { type EmojiSearch, findEmoji } from './emoji-choices.ts';
import { guessEmojiCategory } from './guess-category.ts';
import { readRecentEmoji, rememberEmoji } from './recent-emoji.ts';

const SEARCH: EmojiSearch = { collection: 'familiar', query: '', category: '', tone: 0, recents: [] };
const find = (search: Partial<EmojiSearch>) => findEmoji({ ...SEARCH, ...search }).map(({ emoji }) => emoji);

test('each collection has its emoji, and others accept every one of them', () => {
  const all = (['familiar', 'tavrick', 'characters', 'more'] as const).map((collection) => find({ collection }));
  expect(all.map((emoji) => emoji.length)).toEqual([124, 9, 32, 1508]);
  // A set drops duplicates, so reaching the full sum of 1673 proves that no emoji stands in two
  // collections or twice in one.
  expect(new Set(all.flat()).size).toBe(124 + 9 + 32 + 1508);
  expect(all.flat().filter((emoji) => !isAllowedReactionEmoji(emoji))).toEqual([]);
});

// The query is matched as one piece of text, trimmed and in lower case. So "up thumbs" finds
// nothing, although "thumbs up" does.
test.each([
  [' Thumbs UP ', ['👍', ':qd_thumbsup:']],
  ['up thumbs', []],
  ['head against wall', ['🤦']],
  ['waving hello', [':hub_hello:']],
  ['quendle rooms', [':tv_quendle_rooms:']],
  ['🦫', ['🦫']],
  ['switzerland', []],
])('"%s" finds %j, whatever collection is open', (query, found) => {
  // The recents are empty here, so whatever is found comes from the other collections.
  expect(find({ query, collection: 'recents' })).toEqual(found);
});

test('hands have the chosen colour, and a category leaves out the others', () => {
  expect(find({ category: 'Hands', tone: 3 })).toEqual(['👍🏽', '👎🏽', '👋🏽', '👏🏽', '🙏🏽', '✌🏽']);
  expect(find({ collection: 'more', category: 'Food and drink' })).toContain('🥖');
});

test.each([
  ['😺', 'grinning cat', 'Faces and hearts'],
  ['⏰', 'alarm clock', 'People and hands'],
  ['🥕', 'carrot', 'Travel and places'],
  ['🐕', 'guide', 'Animals and nature'],
  ['🫖', 'teapot', 'Objects'],
  ['🍵', 'tea', 'Food and drink'],
  ['', '', 'Objects'],
])('%s, the %s, is found under %s%s', (emoji, name, category) =>
  expect(guessEmojiCategory(emoji, name)).toBe(category),
);

test('what was chosen last stands first, once, as it was chosen', () => {
  const storage = createMemoryStore([['quendle:emoji:recents', '["🍕", 5, "nothing", "🇨🇭", "✌🏽"]']]);
  const store = createDeviceStore(storage);
  const recent = () => readRecentEmoji(store).map(({ emoji }) => emoji);
  // The number, the unknown word and the flag are dropped on reading; the hand keeps its colour.
  expect(recent()).toEqual(['🍕', '✌🏽']);
  for (const emoji of ['🦫', ':qd_laugh:', 'no emoji', '🍕']) rememberEmoji(store, emoji);
  // The pizza was there already and moves to the front instead of standing twice; "no emoji" is
  // not taken in.
  expect(recent()).toEqual(['🍕', ':qd_laugh:', '🦫', '✌🏽']);
  for (const emoji of find({ collection: 'more' }).slice(0, 36)) rememberEmoji(store, emoji);
  // The list holds 36, so 36 new ones push out all that stood there before.
  expect(recent()).toHaveLength(36);
  expect(recent()).not.toContain('🍕');
  // Valid JSON, but no array: it counts as an empty list.
  storage.set('quendle:emoji:recents', '{"length": 3}');
  expect(recent()).toEqual([]);
});
