/** Draws what people put behind themselves on a call, and the fish that swim through it: `npm run backgrounds`. */
import { mkdir, writeFile } from 'node:fs/promises';
import sharp from 'sharp';
import { BACKGROUNDS, FISH } from './backgrounds.mjs';
import { withPainter } from './painter.mjs';

const target = new URL('../../web/public/backgrounds/', import.meta.url);

await mkdir(new URL('fish/', target), { recursive: true });
await withPainter(async (paint) => {
  async function write(path, drawing, width, height) {
    const picture = sharp(await paint(drawing, width, height)).webp({ quality: 88, effort: 6 });
    await writeFile(new URL(`${path}.webp`, target), await picture.toBuffer());
  }
  for (const [id, drawing] of Object.entries(BACKGROUNDS)) await write(id, drawing, 1280, 720);
  for (const [name, drawing] of Object.entries(FISH)) await write(`fish/${name}`, drawing, 160, 100);
});
