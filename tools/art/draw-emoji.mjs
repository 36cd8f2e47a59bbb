/** Draws the pictures of emoji, with their list and licence: `npm run emoji`. */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import sharp from 'sharp';
import { ORIGIN } from '../../lib/config/endpoints.ts';
import { MORE_PICTURES } from '../../lib/emoji/emoji-picture.ts';
import { FAMILIAR_EMOJI, FAMILIAR_PICTURES } from '../../lib/emoji/familiar-emoji.ts';
import { writeContactSheets } from './contact-sheet.mjs';
import { fluentEmoji } from './fluent.mjs';
import { MARKS } from './marks.mjs';
import { withEdge, withPainter } from './painter.mjs';

const SIZE = 128;
const shipped = new URL('../../web/public/', import.meta.url);

/**
 * `folder` decides where a picture is written and, further down, whether the manifest lists it:
 * only those in `emoji` are.
 */
const pictures = [
  ...FAMILIAR_PICTURES.map((picture) => ({ ...picture, folder: 'emoji' })),
  ...MORE_PICTURES.map((picture) => ({ ...picture, folder: 'emoji-more' })),
];

/** Nobody would see these on a dark ground. */
const isDark = ({ slug, tone }) => tone > 3 || slug === 'spider';

/**
 * A mark with the picture's slug goes before the emoji's own picture. The two are drawn on
 * different grounds, 64 and 32 units wide, so the view box must follow the choice. The edge is
 * measured in those units: .6 comes to 2.4 pixels of 128 on a ground of 32.
 */
function drawingOf(picture) {
  const mark = MARKS[picture.slug];
  const drawing = mark ?? fluentEmoji(picture.emoji);
  const side = mark ? 64 : 32;
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${side} ${side}">
    ${isDark(picture) ? withEdge(drawing, 0.6, 0.6) : drawing}
  </svg>`;
}

// `writeFile` makes no folders, so both must exist before the first picture.
for (const folder of ['emoji', 'emoji-more']) await mkdir(new URL(folder, shipped), { recursive: true });
/**
 * One picture after another, as they share the painter's page. Each is painted once and encoded
 * twice.
 */
const files = await withPainter(async (paint) => {
  const written = [];
  for (const picture of pictures) {
    const drawn = sharp(await paint(drawingOf(picture), SIZE));
    const png = await drawn.png({ palette: true, effort: 10 }).toBuffer();
    const stem = `${picture.folder}/${picture.slug}`;
    await writeFile(new URL(`${stem}.png`, shipped), png);
    await writeFile(new URL(`${stem}.webp`, shipped), await drawn.webp({ quality: 90, effort: 6 }).toBuffer());
    // The PNG's bytes are kept for the manifest's length and digest. The WebP is kept as an
    // address, from which the contact sheet reads it.
    written.push({ ...picture, file: new URL(`${stem}.webp`, shipped), png });
  }
  return written;
});

/**
 * `revision` is the commit checked out while drawing, so it can't be the one that later adds these
 * pictures. This needs git and a repository. The fields of `artwork` are picked by hand, and the
 * tests compare them with `FAMILIAR_PICTURES`, so a new field there has to be added here too.
 */
const manifest = {
  source: {
    repository: ORIGIN,
    revision: execFileSync('git', ['rev-parse', 'HEAD'], { encoding: 'utf8' }).trim(),
    version: '1.0.0',
    creator: 'Quendle',
    model: 'none',
    license: 'MIT',
  },
  definitions: FAMILIAR_EMOJI,
  artwork: files
    .filter(({ folder }) => folder === 'emoji')
    .map(({ emoji, baseEmoji, slug, tone, png }) => ({
      emoji,
      baseEmoji,
      slug,
      tone,
      file: `png/${slug}.png`,
      bytes: png.length,
      sha256: createHash('sha256').update(png).digest('hex'),
    })),
};
await writeFile(new URL('emoji/manifest.json', shipped), `${JSON.stringify(manifest, null, 2)}\n`);
// Tiles of 80 make 16 to a row. They are read back from disk, so this comes after all writing.
await writeContactSheets(
  'emoji',
  files.map(({ file }) => file),
  80,
);
