/*
 * Compares the shipped pictures with the lists that name them, without drawing anything. Lengths
 * and digests are worked out afresh from the files on disk and held against the manifest of the
 * emoji and the catalogue of the stickers. The folders are then listed in full, so a file too many
 * fails just as a missing one does.
 */
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import chatArt from '../../lib/emoji/chat-art.json' with { type: 'json' };
import { MORE_PICTURES } from '../../lib/emoji/emoji-picture.ts';
import { FAMILIAR_EMOJI, FAMILIAR_PICTURES } from '../../lib/emoji/familiar-emoji.ts';

/** What the page loads, and what messages name by its digest, is what was drawn. */

const shipped = new URL('../../web/public/', import.meta.url);
const read = (path: string) => readFileSync(new URL(path, shipped));
/**
 * Sorted, so that the order in which the disk lists files doesn't matter. What it is compared with
 * must be sorted as well.
 */
const namesIn = (folder: string) => readdirSync(new URL(folder, shipped)).sort();
const asBoth = (stems: readonly string[]) => stems.flatMap((stem) => [`${stem}.png`, `${stem}.webp`]);

/**
 * Has the same shape as the records that the drawing scripts write, so the two can be compared
 * directly.
 */
function sizeAndDigest(path: string) {
  const bytes = read(path);
  return { bytes: bytes.length, sha256: createHash('sha256').update(bytes).digest('hex') };
}

test('every emoji has its picture, and the list of them is true', () => {
  const { definitions, artwork } = JSON.parse(read('emoji/manifest.json').toString());
  expect(definitions).toEqual(FAMILIAR_EMOJI);
  // The order counts here too, as both sides are arrays.
  expect(artwork).toEqual(
    FAMILIAR_PICTURES.map((picture) => ({
      ...picture,
      file: `png/${picture.slug}.png`,
      ...sizeAndDigest(`emoji/${picture.slug}.png`),
    })),
  );
  // The licence and the manifest lie among the pictures and have to be named, as the listing must
  // match exactly.
  const names = ['LICENSE.txt', 'manifest.json', ...asBoth(FAMILIAR_PICTURES.map(({ slug }) => slug))];
  expect(namesIn('emoji')).toEqual(names.sort());
  expect(namesIn('emoji-more')).toEqual(asBoth(MORE_PICTURES.map(({ slug }) => slug)).sort());
});

test('stickers and GIFs are the files that the catalogue names, and no others', () => {
  expect(JSON.parse(read('chat-art/catalogue.json').toString())).toEqual(chatArt);
  for (const { slug, png, gif } of chatArt) {
    expect(sizeAndDigest(`chat-art/${slug}.png`), slug).toEqual(png);
    expect(sizeAndDigest(`chat-art/${slug}.gif`), slug).toEqual(gif);
  }
  // A preview that is the sticker's own still gives the same names twice, which the sets below
  // remove. A still sticker accounts for three files. An animated one has four, or six if its
  // preview has a name of its own.
  const names = chatArt.flatMap(({ slug, animated, animationPreview }) => [
    ...asBoth([slug, animationPreview.replace('.png', '')]),
    `${slug}.gif`,
    ...(animated ? [`${slug}.animated.webp`] : []),
  ]);
  // Has to be raised by hand when art is added, so a catalogue that grows or shrinks unnoticed
  // fails here.
  expect(new Set(names).size).toBe(87);
  expect(namesIn('chat-art')).toEqual([...new Set(names), 'catalogue.json'].sort());
});
