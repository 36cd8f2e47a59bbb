/** Draws web/public/icon.svg as the picture that windows and notices show: `npm run icon`, after every change of the mark. */
import { readFile, writeFile } from 'node:fs/promises';
import { withPainter } from './painter.mjs';

const SIZE = 512;
const pictures = new URL('../../web/public/', import.meta.url);

const drawing = await readFile(new URL('icon.svg', pictures), 'utf8');
const picture = await withPainter((paint) => paint(drawing, SIZE));
await writeFile(new URL(`pwa-${SIZE}x${SIZE}.png`, pictures), picture);
