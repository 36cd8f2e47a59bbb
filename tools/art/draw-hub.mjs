/** Draws the community's emoji: `npm run hub`. */
import { mkdir, writeFile } from 'node:fs/promises';
import sharp from 'sharp';
import { line } from './characters.mjs';
import { writeContactSheets } from './contact-sheet.mjs';
import { withPainter } from './painter.mjs';

/**
 * In rising order, because the PNG takes the last as the largest. 256 has to stay among them: the
 * contact sheet loads the files of that width.
 */
const WIDTHS = [64, 128, 256, 384];
const target = new URL('../../app/src/emoji/hub/', import.meta.url);

const INK = '#12332f';
/**
 * The ring seats one face for each colour at steps of 60 degrees, so six colours close the circle.
 */
const COLOURS = ['#57c4b4', '#f5a742', '#ef7f8b', '#7fa8ee', '#b48be0', '#8fce7a'];

/** Somebody of the ring, seen from the front. */
function face(x, y, size, colour, mouth = 'm-4 3.5q4 4 8 0') {
  // `size` is the radius on the ground, since the face is drawn with radius 20 and then scaled: 22
  // gives a scale of 1.1, which thickens the mouth's stroke as well. `mouth` is a relative path
  // from the middle of the face.
  return `<g transform="translate(${x} ${y}) scale(${size / 20})"><circle r="20" fill="${colour}"/>
    <ellipse cx="-7" cy="-3" rx="2.6" ry="3.6" fill="${INK}"/><ellipse cx="7" cy="-3" rx="2.6" ry="3.6" fill="${INK}"/>
    ${line(`M0 0${mouth}`, 2.8)}</g>`;
}

/**
 * `x` and `y` are the middle of a bubble 44 wide and 28 high. `tail` is 1 or -1 and sends the tail
 * to the right or the left: for 52, 34 and 1 its tip is at 66, 56.
 */
const bubble = (x, y, colour, tail) =>
  `<path d="M${x - 22} ${y}a14 14 0 0 1 14-14h16a14 14 0 0 1 0 28h-16a14 14 0 0 1-14-14" fill="${colour}"/>
   <path d="M${x + tail * 4} ${y + 8}l${tail * 10} 14 4-16z" fill="${colour}"/>
   ${[-8, 0, 8].map((step) => `<circle cx="${x + step}" cy="${y}" r="2.6" fill="#fff"/>`).join('')}`;

/**
 * Later shapes cover earlier ones, so the order decides who stands in front. In the ring, a
 * quarter turn is taken off so that the first face is at the top, at 80, 30, and the others follow
 * clockwise.
 */
const PICTURES = {
  ring: `<circle cx="80" cy="80" r="50" fill="none" stroke="#2a9989" stroke-width="9"/>
    ${COLOURS.map((colour, at) => {
      const angle = (at * Math.PI) / 3 - Math.PI / 2;
      return face(80 + 50 * Math.cos(angle), 80 + 50 * Math.sin(angle), 22, colour);
    }).join('')}`,
  hello: `${line('M122 104q18-10 14-40', 12, '#2a9989')}${line('m136 60-8-14m8 14 0-18m0 18 9-14', 7, '#2a9989')}
    ${line('M112 30q-6 6-6 14m46-16q6 8 5 17', 4, '#7fa8ee')}${face(72, 88, 54, COLOURS[0], 'm-7 5q7 8 14 0')}`,
  talk: `${bubble(52, 34, '#2a9989', 1)}${bubble(110, 50, '#e0852a', -1)}${face(46, 108, 34, COLOURS[0])}${face(116, 116, 30, COLOURS[1])}`,
  meet: `${face(80, 50, 34, COLOURS[4])}${face(44, 102, 36, COLOURS[0])}${face(116, 102, 36, COLOURS[1])}`,
};

const drawing = (inside) => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 160 160">${inside}</svg>`;

await mkdir(target, { recursive: true });
await withPainter(async (paint) => {
  for (const [name, inside] of Object.entries(PICTURES)) {
    // The PNG comes in one size only, the largest.
    const largest = await paint(drawing(inside), WIDTHS.at(-1));
    await writeFile(
      new URL(`hub-${name}.png`, target),
      await sharp(largest).png({ palette: true, effort: 10 }).toBuffer(),
    );
    // Each width is painted anew from the SVG instead of being scaled down from the largest.
    for (const width of WIDTHS) {
      const picture = sharp(await paint(drawing(inside), width)).webp({ quality: 90, effort: 6 });
      await writeFile(new URL(`hub-${name}-${width}.webp`, target), await picture.toBuffer());
    }
  }
});
// At 256 to a tile, five fit side by side, so these pictures fill a single row.
await writeContactSheets(
  'hub',
  Object.keys(PICTURES).map((name) => new URL(`hub-${name}-256.webp`, target)),
  256,
);
