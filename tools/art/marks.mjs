/** The marks of the maker and its products, and the bitcoin sign: drawn for this program, each 64 units wide. */

/** The leaf of wild thyme from the program's own mark. */
const leaf = (plate, fill) =>
  `<path d="M0 0C10-5.7 8.8-18.7 0-26-8.8-18.7-10-5.7 0 0Z" transform="translate(34.5 34.5) rotate(135)" fill="${fill}"
    stroke="${plate}" stroke-width="6" stroke-linejoin="round" paint-order="stroke"/>`;

/**
 * The plate leaves 3 units free on each side of the 64. It comes first, so the drawing lies on
 * top.
 */
const on = (plate, drawing) => `<rect x="3" y="3" width="58" height="58" rx="14" fill="${plate}"/>${drawing}`;
/**
 * White is set on the group, so shapes without a `fill` of their own take it, while a tinted
 * detail keeps its colour. The leaf comes last and points to the lower right. Its outline has the
 * plate's colour and so cuts a gap between the leaf and whatever lies beneath. Scaling by .92 with
 * a shift of 2.5 keeps the middle in place: 32 goes to 31.94.
 */
const withLeaf = (plate, tint, drawing) =>
  on(plate, `<g transform="translate(2.5 2.5) scale(.92)" fill="#fff">${drawing}${leaf(plate, tint)}</g>`);
/**
 * `fill="none"` is needed inside `withLeaf`, where an open curve would otherwise inherit the
 * group's white and be filled in.
 */
const line = (width, d) =>
  `<path d="${d}" fill="none" stroke="#fff" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round"/>`;

/**
 * The keys are slugs of pictures. `draw-emoji.mjs` looks here first, so a key that matches an
 * emoji's slug replaces that emoji's picture. Each value is the inside of an `svg` element with a
 * view box of 64 by 64, and a drawing on any other ground would come out cropped or too small.
 * Colours inside a drawing that stand for a hole, such as strokes across a white shape, repeat the
 * plate's colour and must change along with it.
 */
export const MARKS = {
  bitcoin: `<circle cx="32" cy="32" r="28" fill="#ff9c2b"/>${line(4.8, 'M24 20h12a6 6 0 0 1 0 12H24zm0 12h14a6 6 0 0 1 0 12H24zm4-17v5m8-5v5m-8 24v5m8-5v5')}`,

  'tv-tavrick': on(
    '#243352',
    `<path d="M14 17h36v9H37v22a5 5 0 0 1-10 0V26H14z" fill="#fff" stroke="#fff" stroke-width="3" stroke-linejoin="round"/>
     <path d="M41 31c9 0 11 6 9 15-8 0-11-6-9-15" fill="#ffb84d"/>`,
  ),
  'tv-quendle': withLeaf(
    '#0b6b66',
    '#7fe0d3',
    '<circle cx="30" cy="30" r="15.5" fill="none" stroke="#fff" stroke-width="8"/>',
  ),
  'tv-plosket': on(
    '#5a4fcf',
    `<g fill="#fff"><rect x="13" y="15" width="10.5" height="34" rx="3"/><rect x="26.75" y="15" width="10.5" height="21" rx="3"/>
     <rect x="40.5" y="15" width="10.5" height="27" rx="3"/></g><rect x="26.75" y="40" width="10.5" height="9" rx="3" fill="#ffcf5c"/>`,
  ),
  'tv-yarnel': on(
    '#c4622d',
    `<path d="M32 14 52 31H47V47a3 3 0 0 1-3 3H20a3 3 0 0 1-3-3V31H12z" fill="#fff" stroke="#fff" stroke-width="3" stroke-linejoin="round"/>
     <circle cx="32" cy="37" r="7.5" fill="#ffb38a"/><path d="M25.6 33.5q7 .5 10.7 9.7m-8-12.7q6.5 1.5 10.2 8.5" fill="none" stroke="#c4622d" stroke-width="2" stroke-linecap="round"/>`,
  ),
  'tv-wirrel': on('#2d6cb8', line(7, 'M13 22c0 25 17 25 19 5 2 20 19 20 19-5')),

  'tv-quendle-rooms': withLeaf('#2563a8', '#a8d4ff', '<rect x="9" y="12" width="42" height="33" rx="12"/>'),
  'tv-quendle-calls': withLeaf(
    '#b6471f',
    '#ffd0b0',
    `${line(9, 'M16 20c0 15 9 24 24 24')}<circle cx="17" cy="18" r="7.5"/><circle cx="42" cy="43" r="7.5"/>`,
  ),
  'tv-quendle-people': withLeaf(
    '#a83271',
    '#ffc2e0',
    '<circle cx="22" cy="21" r="8"/><path d="M8 45a14 14 0 0 1 28 0z"/><circle cx="42" cy="24" r="6.5"/><path d="M39 45q1-7-2.5-11.5A12 12 0 0 1 53 45z"/>',
  ),
  'tv-quendle-files': withLeaf(
    '#5f6b1c',
    '#dfe995',
    '<path d="M15 14a4 4 0 0 1 4-4h14l12 12v24a4 4 0 0 1-4 4H19a4 4 0 0 1-4-4z"/><path d="M33 10v8a4 4 0 0 0 4 4h8z" fill="#dfe995"/>',
  ),
};
