/*
 * Checks the way from a search to an item, to the reference in a message, and back to the item.
 * Real entries of the pack serve as samples, so changing the pack can change the counts and slugs
 * expected here.
 */
import { expect, test } from 'vitest';
import { type ChatArtItem, chatArtRef, resolveChatArt, searchChatArt } from './catalogue.ts';

const [laugh] = searchChatArt('laugh lol', 'sticker') as [ChatArtItem];
const [coffee] = searchChatArt('coffee', 'gif') as [ChatArtItem];

test('the recipient of a sticker or a GIF finds the same file', () => {
  for (const item of [laugh, coffee]) expect(resolveChatArt(chatArtRef(item))).toEqual(item);
  expect(chatArtRef(coffee)).toMatchObject({ pack: 'quendle-original-v1', id: 'coffee', kind: 'gif', label: 'Coffee' });
  const { preview, displayPreview, displayUrl } = coffee;
  expect([preview, displayPreview, displayUrl].map((url) => url.split('/').at(-1))).toEqual([
    'coffee-animation.png',
    'coffee-animation.webp',
    'coffee.animated.webp',
  ]);
});

test.each([
  ['another pack', { pack: 'QUENDLE-ORIGINAL-V1' }],
  ['a picture that has changed', { sha256: '0'.repeat(64) }],
  ['the GIF of what does not move', { kind: 'gif' as const }],
  ['nothing of the pack', { id: 'nobody' }],
])('%s is no picture of this program', (_what, change) => {
  expect(resolveChatArt({ ...chatArtRef(laugh), ...change })).toBeNull();
});

test('what others could not resolve is not sent', () => {
  // The changed hash or type makes the lookup fail. The changed address does not, as a reference
  // carries none: only the comparison with the item found catches it.
  for (const change of [
    { sha256: '0'.repeat(64) },
    { type: 'image/gif' as const },
    { url: 'https://example.org/a.png' },
  ]) {
    expect(() => chatArtRef({ ...laugh, ...change })).toThrow('Unknown artwork file.');
  }
});

// An empty query splits into one empty word, which is in every text, so all 27 stickers or all 4
// moving items are found.
test.each([
  ['', 'sticker', 27],
  ['  ', 'gif', 4],
  ['deal', 'sticker', ['cool', 'handshake']],
  ['deal', 'gif', []],
  ['Laugh', 'gif', ['otter-laugh']],
  ['otter head', 'sticker', []],
  ['celebration', 'sticker', ['celebrate']],
] as const)('"%s" finds, as %s, %j', (query, kind, found) => {
  const slugs = searchChatArt(query, kind).map(({ slug }) => slug);
  expect(typeof found === 'number' ? slugs.length : slugs).toEqual(found);
});
