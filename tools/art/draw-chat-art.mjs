/**
 * Draws the stickers and GIFs: `npm run chat-art`. Messages name them by the digests of their files, so a picture that has been
 * released is never drawn again: only what the catalogue has no digest of. New art gets a new slug.
 */
import { createHash } from 'node:crypto';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import sharp from 'sharp';
import { sticker } from './characters.mjs';
import { writeContactSheets } from './contact-sheet.mjs';
import { withPainter } from './painter.mjs';
import { MOMENTS, STICKERS } from './stickers.mjs';

const SIZE = 320;
/**
 * One round of 24 frames at 90 ms lasts 2.16 seconds.
 */
const FRAMES = 24;
const FRAME_MS = 90;

const catalogue = new URL('../../lib/emoji/chat-art.json', import.meta.url);
const pack = new URL('../../web/public/chat-art/', import.meta.url);
const entries = JSON.parse(await readFile(catalogue, 'utf8'));

/**
 * Gives back the record that the catalogue keeps of a file, taken from the very bytes that were
 * written.
 */
const write = async (name, bytes) => {
  await writeFile(new URL(name, pack), bytes);
  return { bytes: bytes.length, sha256: createHash('sha256').update(bytes).digest('hex') };
};

/**
 * Writes both formats, but only the PNG's record is returned, as the catalogue holds none for the
 * WebP.
 */
async function drawStill(name, picture) {
  await write(`${name}.webp`, await sharp(picture).webp({ quality: 90, effort: 6 }).toBuffer());
  return write(`${name}.png`, await sharp(picture).png({ palette: true, effort: 10 }).toBuffer());
}

/**
 * A sticker is a function of time, from 0 up to 1. Its still shows the moment set for it in
 * `MOMENTS`, or else the start. Without animation the GIF is that same still.
 */
async function drawEntry({ slug, caption, animated, animationPreview }, paint) {
  const at = (time) => paint(sticker(STICKERS[slug](time), caption), SIZE);
  const still = await at(MOMENTS[slug] ?? 0);
  const png = await drawStill(slug, still);
  if (!animated) return { png, gif: await write(`${slug}.gif`, await sharp(still).gif().toBuffer()) };

  // The preview may be the sticker's own still, which is already written. Under another name it is
  // a second still, with its moment looked up by that name.
  const preview = animationPreview.replace('.png', '');
  if (preview !== slug) await drawStill(preview, await at(MOMENTS[preview]));
  const frames = [];
  // The last time is 23/24, not 1, because the loop goes on to 0 by itself. Frames are painted in
  // turn, since every call of `paint` uses the same page.
  for (let frame = 0; frame < FRAMES; frame++) frames.push(await at(frame / FRAMES));
  // Joins the frames into one animated picture. Each format is encoded from its own clone, so the
  // settings of one don't reach the other.
  const film = sharp(frames, { join: { animated: true } });
  const timing = { loop: 0, delay: frames.map(() => FRAME_MS) };
  await write(
    `${slug}.animated.webp`,
    await film
      .clone()
      .webp({ ...timing, quality: 85, effort: 6 })
      .toBuffer(),
  );
  return { png, gif: await write(`${slug}.gif`, await film.clone().gif(timing).toBuffer()) };
}

await mkdir(pack, { recursive: true });
await withPainter(async (paint) => {
  // An entry that has `png` counts as released and is skipped. New records go into the entry
  // itself, so `entries` then holds old and new in their old order.
  for (const entry of entries) if (!entry.png) Object.assign(entry, await drawEntry(entry, paint));
});
/**
 * The same text goes to both places, and the tests compare the two.
 */
const text = `${JSON.stringify(entries, null, 2)}\n`;
await writeFile(catalogue, text);
await writeFile(new URL('catalogue.json', pack), text);
await writeContactSheets(
  'chat-art',
  entries.map(({ slug }) => new URL(`${slug}.webp`, pack)),
  182,
);
