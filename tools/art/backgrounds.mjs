/** What people put behind themselves on a call, 1280 × 720. A person stands in the middle, so what there is to see is at the sides. */

const scene = (inside) => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1280 720">${inside}</svg>`;

/**
 * Spreads the colours evenly: three of them stand at 0, 0.5 and 1. It takes at least two, since a
 * single one would divide zero by zero. The direction is a share of the shape that is filled: from
 * top to bottom by default, and with x at 1 from corner to corner.
 */
const gradient = (id, colours, { x = 0, y = 1 } = {}) =>
  `<linearGradient id="${id}" x2="${x}" y2="${y}">${colours
    .map((colour, at) => `<stop offset="${at / (colours.length - 1)}" stop-color="${colour}"/>`)
    .join('')}</linearGradient>`;

/**
 * Fills the whole picture. A gradient with this id has to be in the same scene.
 */
const ground = (id) => `<rect width="1280" height="720" fill="url(#${id})"/>`;
/**
 * The amount is part of the id, so blurred(60) is used as "soft60". The filter's area is twice as
 * wide and high as the shape, because a blur reaches beyond its edges and would otherwise be cut
 * off sooner.
 */
const blurred = (by) =>
  `<filter id="soft${by}" x="-50%" y="-50%" width="200%" height="200%"><feGaussianBlur stdDeviation="${by}"/></filter>`;

/** A wall in evening light, with nothing on it that draws the eye. */
const wall = (colours, light) =>
  scene(`${gradient('wall', colours, { x: 1 })}${blurred(60)}${ground('wall')}
    <g fill="${light}" filter="url(#soft60)">
      <circle cx="1060" cy="90" r="300" opacity=".42"/><circle cx="150" cy="700" r="260" opacity=".26"/>
    </g>`);

/** Light that falls through water from `top` on, and is lost further down. */
const rays = (places, opacity, top = -40) =>
  `<linearGradient id="ray" x2="0" y2="1"><stop stop-color="#fff"/><stop offset="1" stop-color="#fff" stop-opacity="0"/></linearGradient>
  <g fill="url(#ray)" opacity="${opacity}" filter="url(#soft12)">${places
    .map(([x, wide, lean]) => `<path d="M${x} ${top}h${wide}l${lean + wide} 640h-${wide * 2.4}z"/>`)
    .join('')}</g>${blurred(12)}`;

/** The sea's ground: waves of sand, one behind the other. */
const sand = (colours, top) =>
  colours
    .map((colour, at) => {
      // Each wave starts 46 below the one before: from 580, three of them begin at 580, 626 and
      // 672. All reach down to the lower edge, and a later one covers the foot of an earlier one,
      // so the colours go from far to near.
      const y = top + at * 46;
      // Waves take turns in dipping and rising first, so that neighbours do not run in parallel.
      // As y grows downwards, 30 is a dip and -34 a rise.
      const high = at % 2 ? -34 : 30;
      return `<path d="M0 ${y}q220 ${high} 460 6t440-4 380 8V720H0z" fill="${colour}"/>`;
    })
    .join('');

/**
 * Drawn around its own zero point, then scaled and moved. The foot lies 60 below that point at
 * size 1, so a rock at y 560 with size 1.3 stands on 638.
 */
const rock = (x, y, size, colour) =>
  `<path transform="translate(${x} ${y}) scale(${size})" fill="${colour}" d="M-100 60q-8-64 34-82 14-46 58-34 50-22 70 24 46 18 42 92z"/>`;

/** Branches that fork, as corals and sea plants grow. */
function coral(x, y, length, angle, thick, colour, forks = 3) {
  // The angle is in radians from straight up, and positive to the right. The cosine is subtracted
  // because y grows downwards.
  const [endX, endY] = [x + length * Math.sin(angle), y - length * Math.cos(angle)];
  const branch = `<path d="M${x} ${y}L${endX} ${endY}" stroke="${colour}" stroke-width="${thick}" stroke-linecap="round"/>`;
  // Ends the branching, so `forks` has to be a whole number from zero up. With 3 there are 1 + 2 +
  // 4 + 8 = 15 strokes.
  if (forks === 0) return branch;
  // One twig to the left and one a little less to the right, which keeps the plant from looking
  // mirrored. Each is shorter and thinner than its parent: 92 becomes about 68, then 50, then 37.
  const next = [-0.5, 0.42].map((turn) =>
    coral(endX, endY, length * 0.74, angle + turn, thick * 0.76, colour, forks - 1),
  );
  return branch + next.join('');
}

const grass = (x, y, colour, count = 7) =>
  Array.from({ length: count }, (_, at) => {
    // Fans the blades out: with seven of them the lean goes from -31.5 at the left to 22.5 at the
    // right.
    const lean = (at - count / 2) * 9;
    // Heights that look random but are the same at each run: 90, 127, 104, 141 and so on, between
    // 90 and 149.
    const high = 90 + ((at * 37) % 60);
    return `<path d="M${x + at * 11} ${y}q${lean - 14} ${-high / 2} ${lean} ${-high}q10 ${high / 2} 4 ${high}z" fill="${colour}"/>`;
  }).join('');

/**
 * Eight arcs of 160 make the full width of 1280, by turns up and down, since each `t` mirrors the
 * curve before it. The path then goes 16 down and back the same way, which makes a ribbon.
 */
const wave = (y, colour, opacity) =>
  `<path d="M0 ${y}q80-14 160 0t160 0 160 0 160 0 160 0 160 0 160 0 160 0v16q-80-14-160 0t-160 0-160 0-160 0-160 0-160 0-160 0-160 0z" fill="${colour}" opacity="${opacity}"/>`;

/**
 * Each value is a complete SVG as text, put together when the module loads. What comes later in a
 * scene covers what came before, so the order goes from water and light over rocks and sand to the
 * plants in front. Ids such as "sea" come back in several scenes and need to be unique only within
 * one; `rays` and `blurred` with the same amount therefore belong in a scene once.
 */
export const BACKGROUNDS = {
  slate: wall(['#63747d', '#2b363c'], '#a9bac2'),
  ember: wall(['#b5583a', '#4a1f1b'], '#ffb37c'),
  fen: wall(['#5f7d57', '#26372b'], '#c3d89a'),

  // the water begins where fish can swim
  'sea-lagoon': scene(`${gradient('sky', ['#a9dfe8', '#f8efd6'])}${gradient('sea', ['#7fdcd8', '#2ba3ae', '#12727f'])}
    <rect width="1280" height="130" fill="url(#sky)"/><circle cx="1010" cy="52" r="30" fill="#fffbe8"/>
    <path d="M0 122Q90 34 210 66q80-44 190 14 60 22 130 44z" fill="#6fa995"/>
    <path d="M830 124q90-52 200-22 120-48 250-4v30z" fill="#8fbfaa"/>
    <rect y="118" width="1280" height="602" fill="url(#sea)"/>${wave(114, '#e8fffb', 0.75)}${wave(138, '#c8f5ee', 0.3)}
    ${rays(
      [
        [180, 60, 60],
        [470, 40, 20],
        [860, 70, -40],
        [1120, 40, -90],
      ],
      0.3,
      130,
    )}
    ${rock(110, 560, 1.3, '#1c7f86')}${rock(1180, 570, 1.5, '#1a767f')}${sand(['#9fd3b4', '#cfdcae', '#efdcae'], 580)}
    ${grass(40, 668, '#2d8f72')}${grass(1130, 664, '#2d8f72')}${grass(1010, 690, '#3aa583', 5)}`),

  'sea-coral': scene(`${gradient('sea', ['#59cfd2', '#1d8fa6', '#0c5069'])}${ground('sea')}
    ${rays(
      [
        [240, 70, 40],
        [640, 50, 0],
        [960, 70, -60],
      ],
      0.28,
    )}
    ${rock(150, 560, 1.9, '#176a80')}${rock(1130, 560, 2.1, '#155f76')}${rock(640, 640, 1.3, '#186f84')}
    ${sand(['#b9b58f', '#dcc597', '#ecd5a5'], 590)}
    <g fill="none">${coral(120, 640, 92, -0.1, 30, '#e9705f')}${coral(265, 670, 62, 0.2, 22, '#f4ab57')}
      ${coral(1160, 640, 96, 0.1, 30, '#f08a4b')}${coral(1010, 676, 62, -0.2, 20, '#c8639f')}
      ${coral(30, 690, 66, 0.3, 22, '#c8639f')}${coral(1250, 690, 60, -0.3, 20, '#f2c14e')}</g>
    ${grass(360, 692, '#2f8f7c', 5)}${grass(890, 690, '#2f8f7c', 5)}`),

  'sea-deep': scene(`${gradient('sea', ['#2f93c4', '#0f4f86', '#051b38'])}${ground('sea')}
    ${rays(
      [
        [120, 70, 110],
        [420, 90, 40],
        [760, 60, -20],
        [1020, 90, -120],
      ],
      0.32,
    )}
    ${rock(80, 600, 2.4, '#0a3560')}${rock(1210, 590, 2.8, '#0a3560')}${rock(300, 690, 1.6, '#07294c')}${rock(960, 700, 1.7, '#07294c')}
    ${grass(30, 720, '#0b4a66', 9)}${grass(1150, 720, '#0b4a66', 9)}`),

  'sea-sand': scene(`${gradient('sea', ['#c9f3ee', '#7fd8da', '#4fbcc6'])}${ground('sea')}
    ${rays(
      [
        [200, 80, 50],
        [560, 50, 10],
        [900, 80, -50],
      ],
      0.5,
    )}
    ${sand(['#c5e6d4', '#e9ecd3', '#f8efd8', '#fdf7e8'], 470)}
    <g fill="#e7d3ae"><ellipse cx="180" cy="655" rx="34" ry="12"/><ellipse cx="1080" cy="672" rx="42" ry="13"/><ellipse cx="980" cy="640" rx="18" ry="7"/></g>
    <path transform="translate(280 640) rotate(12)" fill="#f0997d" d="M0-26 7-8 26-8 11 4 17 23 0 12-17 23-11 4-26-8-7-8z"/>`),
};

/** They swim to the left, 160 × 100. */
const fish = (body, fins, marks, { tall = 30, ground: ink = '#10222e' } = {}) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 160 100">
    <clipPath id="body"><path id="shape" d="M10 52Q34 ${50 - tall} 76 ${50 - tall}T126 50Q112 ${50 + tall} 76 ${50 + tall}T10 52"/></clipPath>
    <g fill="${fins}"><path d="M116 50 154 20q-12 30 0 60z"/><path d="M50 ${56 - tall}q34-30 62 2l-4 18z"/><path d="M60 ${44 + tall}q24 24 46 0l-4-18z"/></g>
    <g clip-path="url(#body)"><rect width="160" height="100" fill="${body}"/>${marks}
      <path d="M0 62q70 30 140 0v60H0z" fill="#fff" opacity=".22"/></g>
    <path d="M70 54q20-4 24 10-16 8-26-2z" fill="${fins}"/>
    <circle cx="32" cy="46" r="6.5" fill="#fff"/><circle cx="31" cy="46" r="4" fill="${ink}"/></svg>`;

/**
 * A stripe over the full height, whose two edges bulge alike towards the tail. band(42, 12) covers
 * 42 to 54 at the top and bottom, and 49 to 61 halfway down. It may run past the fish, since the
 * marks are clipped to the body.
 */
const band = (x, wide, colour) => `<path d="M${x} 0q14 50 0 100h${wide}q14-50 0-100z" fill="${colour}"/>`;

/**
 * Each fish is a body colour, a fin colour and marks, painted in that picture's own clip. `tall`
 * is half the body's height around y 50, and the fins above and below move with it: the tang with
 * 38 reaches from 12 to 88, the anthias with 25 from 25 to 75. The ids inside are the same for all
 * fish, so each has to stay a document of its own.
 */
export const FISH = {
  tang: fish('#ffd23f', '#f3b01c', '', { tall: 38 }),
  clownfish: fish('#ff7f32', '#f2641b', `${band(42, 12, '#fff')}${band(78, 14, '#fff')}${band(110, 9, '#fff')}`),
  regal: fish('#2f6fe0', '#ffd23f', '<path d="M48 36q46-26 78 8-22-4-34 6-26 12-44-14" fill="#12234f"/>', { tall: 34 }),
  damsel: fish('#5cc9f2', '#2f9fd8', '<path d="M60 60h80v40H50z" fill="#ffe27a"/>', { tall: 28 }),
  butterfly: fish(
    '#fff3d2',
    '#ffc531',
    `${band(24, 11, '#22313c')}${band(66, 5, '#e8a92a')}${band(84, 5, '#e8a92a')}${band(102, 24, '#ffc531')}`,
    { tall: 42 },
  ),
  anthias: fish('#ff7fa5', '#e6527f', '<path d="M20 40q50-22 110 4" fill="none" stroke="#ffd0a8" stroke-width="7"/>', {
    tall: 25,
  }),
};
