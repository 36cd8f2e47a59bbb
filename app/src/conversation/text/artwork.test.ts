import { expect, test } from 'vitest';
import { chatArtRef, searchChatArt } from '../../chat-art/catalogue.ts';
import { wordsAndArtwork, writtenWords } from './artwork.ts';

const [laugh, coffee] = [searchChatArt('lol', 'sticker'), searchChatArt('coffee', 'gif')].map(([item]) =>
  chatArtRef(item as NonNullable<typeof item>),
) as [ReturnType<typeof chatArtRef>, ReturnType<typeof chatArtRef>];
const changed = { ...laugh, sha256: '0'.repeat(64) };
const said = (text: string, ...artwork: readonly (typeof laugh)[]) => {
  const { text: words, artwork: shown } = wordsAndArtwork({ text, artwork });
  return [words, ...shown.map(({ item, label }) => item?.slug ?? `"${label}"`)];
};

test('a message says everything once: in words, as a picture, or by the name of a picture that is not here', () => {
  expect(said('Sticker: Laugh; GIF: Coffee', laugh, coffee)).toEqual(['', 'laugh', 'coffee']);
  expect(said('Good morning', coffee)).toEqual(['Good morning', 'coffee']);
  expect(said('Sticker: Laugh', changed)).toEqual(['Sticker: Laugh']);
  expect(said('Sticker: Laugh; GIF: Coffee', changed, coffee)).toEqual(['Sticker: Laugh; GIF: Coffee', 'coffee']);
  expect(said('Ha', changed)).toEqual(['Ha', '"Sticker: Laugh"']);
  expect(said('Sticker: Laugh')).toEqual(['Sticker: Laugh']);
});

test('a writer who corrects a sticker finds no words that they did not write', () => {
  expect(writtenWords({ text: 'Sticker: Laugh', artwork: [laugh] })).toBe('');
  expect(writtenWords({ text: 'Sticker: Laugh', artwork: [] })).toBe('Sticker: Laugh');
});
