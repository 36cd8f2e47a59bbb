/** The round character and the otter, on a ground 160 units wide. Their words stand in its lowest fifth, all else above it. */
import { fluentEmoji } from './fluent.mjs';
import { withEdge } from './painter.mjs';

const INK = '#12332f';
/**
 * A palette goes to whoever draws with it: `ball` reads `body` and `limbs`, `hand` reads `limbs`
 * and `lines`. A new one needs all three keys, or the word undefined ends up as a colour.
 */
const TEAL = { body: '#57c4b4', limbs: '#2a9989', lines: '#176a5f' };
const RED = { body: '#f0836f', limbs: '#cf5a44', lines: '#8f3526' };
const FUR = { body: '#a9744f', limbs: '#7d5236', lines: '#553521', pale: '#f3e0c8' };

/**
 * Strokes without fill, with round ends. One `d` may hold several strokes, each begun by its own
 * `m`, so a pair of eyes or arms is a single path.
 */
export const line = (d, width = 4, colour = INK) =>
  `<path d="${d}" fill="none" stroke="${colour}" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round"/>`;
const shape = (d, colour) => `<path d="${d}" fill="${colour}"/>`;
const dot = (x, y, radius, colour = INK) => `<circle cx="${x}" cy="${y}" r="${radius}" fill="${colour}"/>`;

/** Something that is held, from the emoji's own pictures. */
export const thing = (emoji, x, y, size, turn = 0) =>
  `<g transform="rotate(${turn} ${x + size / 2} ${y + size / 2})"><svg x="${x}" y="${y}" width="${size}" height="${size}"
    viewBox="0 0 32 32">${fluentEmoji(emoji)}</svg></g>`;

/** The same for hands, in the character's own colour. */
export const hand = (emoji, x, y, size, turn = 0, { limbs, lines } = TEAL) =>
  thing(emoji, x, y, size, turn)
    .replace(/#ffc83d|#f59f00/g, limbs)
    .replace(/#d67d00/g, lines);

/**
 * The point given is the upper tip. The drop widens to 12 units at 12 below it and ends in a half
 * circle of radius 6, so it reaches 18 units down: a tear at 60, 70 ends at y 88.
 */
const tear = (x, y) => `M${x} ${y}c5 7 6 10 6 12a6 6 0 0 1-12 0c0-2 1-5 6-12`;
export const tears = (...places) => shape(places.map(([x, y]) => tear(x, y)).join(''), '#5aa9e6');

/**
 * The two eyes mirror each other about x 80, but both glints sit to the upper right, as if from
 * one light.
 */
const pupils = [
  [62, 62],
  [98, 62],
]
  .map(([x, y]) => `<ellipse cx="${x}" cy="${y}" rx="4.5" ry="6" fill="${INK}"/>${dot(x + 1.5, y - 2, 1.6, '#fff')}`)
  .join('');
/**
 * The pair moves the pupil off the middle of the eye and so sets the gaze: `[5, 1]` looks aside,
 * `[2, -6]` looks up.
 */
const white = (x, y, radius, [right, down] = [0, 0], pupil = 4) =>
  dot(x, y, radius, '#fff') + dot(x + right, y + down, pupil);
/**
 * Relative to the lower tip, where it also ends. The `M` put before it places the heart.
 */
const heart = 'c-16.8-12-9.6-22.8-3.6-20.4 2.4 1.2 3.6 3.6 3.6 4.8 0-1.2 1.2-3.6 3.6-4.8 6-2.4 13.2 8.4-3.6 20.4';

/**
 * Finished markup for both eyes, placed for the ball at about y 62. The otter uses the same
 * drawings and shifts them up by 15, so new eyes must keep to these places to suit both. Brows are
 * strokes laid over `pupils`.
 */
export const EYES = {
  open: pupils,
  happy: line('M54 65q8-10 16 0m20 0q8-10 16 0'),
  shut: line('M54 61q8 7 16 0m20 0q8 7 16 0'),
  tired: pupils + line('M54 58h16m20 0h16', 5),
  sad: pupils + line('m54 52 12-5m40 5-12-5', 3.5),
  cross: pupils + line('m52 50 16 6m40-6-16 6'),
  wide: white(61, 62, 11) + white(99, 62, 11),
  aside: white(61, 62, 10, [5, 1]) + white(99, 62, 10, [5, 1]) + line('M51 55h20m18 0h20'),
  rolled: white(61, 62, 10, [2, -6]) + white(99, 62, 10, [2, -6]),
  baffled: white(61, 62, 12, [0, 0], 3.5) + white(99, 63, 8, [0, 0], 3) + line('m90 49 16-4', 3.5),
  out: line('m56 57 11 11m0-11L56 68m37-11 11 11m0-11L93 68'),
  hearts: shape(`M61 72.6${heart}M99 72.6${heart}`, '#e5484d'),
  shaded:
    shape('M44 54h72l-3 12a11 11 0 0 1-21 1l-5-7H73l-5 7a11 11 0 0 1-21-1z', INK) +
    line('m55 59 6 6m36-6 6 6', 2.5, '#7fb8b0'),
};

/**
 * Placed for the ball, around x 80. The otter shrinks them to .8 and shifts them by 16 and 4,
 * which leaves x 80 where it was (80 × .8 + 16) and takes y 86 to 72.8.
 */
export const MOUTHS = {
  smile: line('M66 82q14 13 28 0'),
  smirk: line('M68 85q16 7 25-5'),
  frown: line('M67 90q13-11 26 0'),
  flat: line('M69 86h22'),
  wavy: line('M64 87q5-6 10 0t10 0 10 0'),
  round: `<ellipse cx="80" cy="88" rx="7" ry="9" fill="${INK}"/>`,
  laugh: shape('M60 79h40a20 20 0 0 1-40 0', INK) + shape('M69 93a13 13 0 0 1 22 0 20 20 0 0 1-22 0', '#f27a6a'),
};

/**
 * Ends at 26, 106. `RIGHT_DOWN` counts from there: 98 to the right and 20 up is 124, 86, the
 * mirror image of 36, 86. It therefore works only straight after this path.
 */
const LEFT_DOWN = 'M36 86q-12 8-10 20';
const RIGHT_DOWN = 'm98-20q12 8 10 20';

/** Where arms are, behind the body or in front of it. */
export const ARMS = {
  none: {},
  down: { behind: LEFT_DOWN + RIGHT_DOWN },
  left: { behind: LEFT_DOWN },
  up: { behind: 'M38 62Q24 52 20 30m102 32q14-10 18-32' },
  shrug: { behind: 'M36 88q-18 6-22-14m110 14q18 6 22-14' },
  shocked: { behind: 'M36 82q-14-2-18-18m106 18q14-2 18-18' },
  belly: { behind: 'M36 88q-4 14 14 18m74-18q4 14-14 18' },
  holding: { front: 'M36 88q2 19 24 21m64-21q-2 19-24 21' },
  plotting: { front: 'M36 88q4 20 34 20m54-20q-4 20-34 20' },
};

/**
 * The pivot 80, 74 is the centre of the ball's body, so a tilt rolls it on the spot.
 */
const turned = (degrees, drawing) => (degrees ? `<g transform="rotate(${degrees} 80 74)">${drawing}</g>` : drawing);
/**
 * No path gives no markup, so a pose may leave out `behind` or `front`, as `ARMS.none` leaves out
 * both.
 */
const limbs = (d, colour, width = 10) => (d ? line(d, width, colour) : '');

/**
 * Both leaves grow from 80, 26, the topmost point of the body's circle (74 − 48).
 */
const leaves =
  shape('M80 26C78 14 84 6 98 4c1 13-5 21-18 22', '#2a9989') +
  shape('M80 26c-1-9-6-15-17-16 0 10 6 16 17 16', '#8fd694');

/**
 * `eyes` and `mouth` have no default and must be given, or the word undefined is written into the
 * drawing. `body` is markup that takes the place of the circle alone: cheeks, face and arms are
 * still drawn over it.
 */
export function ball({
  tilt = 0,
  colours = TEAL,
  eyes,
  mouth,
  arms = ARMS.down,
  behind = '',
  front = '',
  body,
  crown = leaves,
}) {
  // Later parts cover earlier ones: the crown's foot goes under the body, and the front arms go
  // over whatever is held in `front`. All of it turns together.
  return turned(
    tilt,
    `${behind}${limbs(arms.behind, colours.limbs)}${crown}
     ${body ?? dot(80, 74, 48, colours.body)}
     <g fill="#ff9c8c" opacity=".75"><ellipse cx="46" cy="80" rx="7" ry="4.5"/><ellipse cx="114" cy="80" rx="7" ry="4.5"/></g>
     ${eyes}${mouth}${front}${limbs(arms.front, colours.limbs)}`,
  );
}

/**
 * `colours` comes after the pose, so red wins even if the pose brings its own.
 */
export const angryBall = (pose) => ball({ ...pose, colours: RED });

/**
 * Made for `body` of `ball`. Its teal is fixed here, so `colours` would change only the arms
 * around it.
 */
export const melted =
  shape('M32 70a48 48 0 0 1 96 0c0 20 4 26 14 34 12 9 2 20-16 20H34c-18 0-28-11-16-20 10-8 14-14 14-34', TEAL.body) +
  line('M48 108v6m64-10v9', 6, TEAL.limbs);

/** `arms` lie over the body, `front` over the face. */
export function otter({ tilt = 0, eyes, mouth, arms = '', behind = '', front = '' }) {
  // `limbs` is renamed because the function of that name is called further down and would
  // otherwise be hidden.
  const { body, limbs: dark, pale } = FUR;
  // Only the head, with the face and `front`, turns by `tilt`. Tail, trunk, feet, `arms` and
  // `behind` stay upright.
  return `${behind}${line('M100 112q34 8 38-20', 13, dark)}
    <path d="M47 112V88a33 33 0 0 1 66 0v24q0 14-14 14H61q-14 0-14-14" fill="${body}"/>
    <ellipse cx="80" cy="108" rx="19" ry="15" fill="${pale}"/>
    <g fill="${dark}"><ellipse cx="62" cy="124" rx="11" ry="6"/><ellipse cx="98" cy="124" rx="11" ry="6"/></g>
    ${limbs(arms, dark, 11)}
    <g transform="rotate(${tilt} 80 70)">
      ${dot(43, 37, 10, dark)}${dot(117, 37, 10, dark)}${dot(43, 38, 5, pale)}${dot(117, 38, 5, pale)}
      <path d="M80 18c30 0 46 16 46 38s-18 34-46 34-46-12-46-34 16-38 46-38" fill="${body}"/>
      <path d="M80 52c8-6 36-4 36 14S98 88 80 88 44 84 44 66s28-20 36-14" fill="${pale}"/>
      ${line('M54 67 38 63m16 9-17 2m69-7 16-4m-16 9 17 2', 1.8, FUR.lines)}
      <g transform="translate(0 -15)">${eyes}</g>
      <path d="M72 55q8-5 16 0 0 8-8 9-8-1-8-9" fill="${INK}"/>
      <g transform="translate(16 4) scale(.8)">${mouth}</g>
      ${front}
    </g>`;
}

/**
 * `turn` is in radians, unlike the degrees of `thing`. Its cosine squeezes the width, which looks
 * like spinning: 0 gives the full coin, π/3 half its width, π/2 only the edge, and beyond that the
 * sign is mirrored.
 */
export const coin = (x, y, turn = 0) =>
  `<g transform="translate(${x} ${y}) scale(${Math.cos(turn).toFixed(3)} 1)">${dot(0, 0, 15, '#f79a2b')}
    ${line('M-5-8h6a4 4 0 0 1 0 8h-6zm0 8h7a4 4 0 0 1 0 8h-7zm3-11v3m0 16v3', 2.6, '#fff')}</g>`;

/**
 * Scaling by .9 with the shift of 8 keeps x 80 in the middle and leaves the bottom free: the
 * ball's lowest point, y 122, comes to 115.8. The painter reads `data-longest` and shrinks wider
 * words, so words 185 wide go from size 21 to 16.8.
 */
export const sticker = (drawing, words) => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 160 160">
  ${withEdge(`<g transform="translate(8 6) scale(.9)">${drawing}</g>`, 2.5)}
  <text x="80" y="151" text-anchor="middle" font-weight="800" font-size="21" data-longest="148" fill="${INK}"
    stroke="#fff" stroke-width="5" stroke-linejoin="round" paint-order="stroke">${words}</text>
</svg>`;
