/*
 * Composes stickers as strings of SVG markup, looked up by slug. A still entry takes no argument
 * and puts eyes, mouth, arms and extras on one figure. An animated entry takes a time from 0 to 1
 * and works out its frame from that time, keeping nothing between calls, so frames can be drawn in
 * any order. `between` turns the time into eased movements, which the entries add and scale into
 * positions and angles.
 */
import { ARMS, angryBall, ball, coin, EYES, hand, line, MOUTHS, melted, otter, tears, thing } from './characters.mjs';

/**
 * The x of a piece is also its angle: the one at x 24 turns by 24 degrees about its own x and y.
 */
const confetti = [
  [24, 34, '#f4a742'],
  [136, 30, '#e5484d'],
  [12, 66, '#5aa9e6'],
  [148, 62, '#f4a742'],
  [44, 12, '#e5484d'],
  [118, 10, '#5aa9e6'],
]
  .map(
    ([x, y, colour]) =>
      `<rect x="${x}" y="${y}" width="7" height="7" rx="1.5" fill="${colour}" transform="rotate(${x} ${x} ${y})"/>`,
  )
  .join('');
const heart =
  '<path d="M80 128.8c-29.4-21-16.8-39.9-6.3-35.7 4.2 2.1 6.3 6.3 6.3 8.4 0-2.1 2.1-6.3 6.3-8.4 10.5-4.2 23.1 14.7-6.3 35.7" fill="#e5484d"/>';
const palm =
  line('M126 92q10-14-14-24', 11, '#2a9989') +
  line('m92 54-12-3m10 10H77m15 7-11 4', 7, '#2a9989') +
  '<circle cx="103" cy="62" r="14" fill="#2a9989"/>';

/** Each by the slug of its catalogue entry. */
export const STICKERS = {
  laugh: () =>
    ball({ tilt: -9, eyes: EYES.happy, mouth: MOUTHS.laugh, arms: ARMS.belly, front: tears([42, 64], [118, 64]) }),
  facepalm: () => ball({ tilt: 6, eyes: EYES.shut, mouth: MOUTHS.frown, arms: ARMS.left, front: palm }),
  // Shrinking makes room for the crown: its y of -24 lands at 20 - 0.85 × 24 = -0.4, while the
  // middle stays put, as 12 + 0.85 × 80 = 80.
  mindblown: () =>
    `<g transform="translate(12 20) scale(.85)">${ball({
      eyes: EYES.wide,
      mouth: MOUTHS.round,
      arms: ARMS.shocked,
      crown: thing('💥', 28, -24, 104),
    })}</g>`,
  cool: () => ball({ tilt: -5, eyes: EYES.shaded, mouth: MOUTHS.smirk }),
  shrug: () => ball({ eyes: EYES.sad, mouth: MOUTHS.flat, arms: ARMS.shrug }),
  celebrate: () => ball({ eyes: EYES.happy, mouth: MOUTHS.laugh, arms: ARMS.up, behind: confetti }),
  // The second puff is mirrored about x 80, since x becomes 160 - x: 118 goes to 42.
  angry: () =>
    angryBall({
      eyes: EYES.cross,
      mouth: MOUTHS.frown,
      behind: `${thing('💨', 118, 10, 32)}<g transform="translate(160) scale(-1 1)">${thing('💨', 118, 10, 32)}</g>`,
    }),
  love: () => ball({ eyes: EYES.hearts, mouth: MOUTHS.smile, arms: ARMS.holding, front: heart }),
  cry: () => ball({ eyes: EYES.sad, mouth: MOUTHS.wavy, front: tears([58, 70], [102, 70], [54, 90], [106, 90]) }),
  sideeye: () => ball({ eyes: EYES.aside, mouth: MOUTHS.flat }),
  popcorn: () => ball({ eyes: EYES.wide, mouth: MOUTHS.smile, arms: ARMS.holding, front: thing('🍿', 57, 84, 46) }),
  micdrop: () =>
    ball({
      eyes: EYES.tired,
      mouth: MOUTHS.smirk,
      arms: { behind: 'M36 88q-12 8-10 20m96-34q14-2 20-6' },
      front: thing('🎤', 124, 84, 36, 160),
    }),
  thumbsup: () => ball({ eyes: EYES.happy, mouth: MOUTHS.smile, arms: ARMS.left, front: hand('👍', 104, 66, 50) }),
  thumbsdown: () => ball({ eyes: EYES.tired, mouth: MOUTHS.frown, arms: ARMS.left, front: hand('👎', 104, 70, 50) }),
  // The arms are drawn within `front`, ahead of the hands in the string, so that the hands cover
  // their ends.
  slowclap: () =>
    ball({
      eyes: EYES.tired,
      mouth: MOUTHS.flat,
      arms: ARMS.none,
      front: line(ARMS.holding.front, 10, '#2a9989') + hand('👏', 57, 86, 46),
    }),
  eyeroll: () => ball({ tilt: 7, eyes: EYES.rolled, mouth: MOUTHS.frown }),
  waiting: () => ball({ eyes: EYES.tired, mouth: MOUTHS.flat, arms: ARMS.left, front: thing('⏰', 106, 72, 46) }),
  exhausted: () => ball({ tilt: 14, eyes: EYES.out, mouth: MOUTHS.wavy, behind: thing('💤', 110, 4, 38) }),
  wtf: () => ball({ eyes: EYES.baffled, mouth: MOUTHS.wavy, behind: thing('❓', 118, 4, 32) }),
  melting: () => ball({ body: melted, eyes: EYES.happy, mouth: MOUTHS.smile, arms: ARMS.none }),
  plotting: () => ball({ eyes: EYES.cross, mouth: MOUTHS.laugh, arms: ARMS.plotting }),
  moon: () =>
    ball({
      tilt: -8,
      eyes: EYES.happy,
      mouth: MOUTHS.laugh,
      arms: ARMS.left,
      behind: thing('🌙', 10, 4, 36, 8),
      front: thing('🚀', 98, 60, 56),
    }),
  handshake: () => ball({ eyes: EYES.happy, mouth: MOUTHS.smile, arms: ARMS.left, front: hand('🤝', 92, 64, 60) }),

  coffee: (time) => {
    // Rises from 0 to 1, stays there from 0.36 to 0.56, then sinks back to 0 by 0.7.
    const lift = between(time, 0.2, 0.36) - between(time, 0.56, 0.7);
    // Waking starts while the cup is still high, with `lift` near 0.8 at 0.6, so the eyes go
    // straight from shut to wide without looking tired in between.
    const isAwake = time > 0.6;
    // Falls from 111 to 94 as the cup goes from 84 to 67: the shared 17 keeps the hands at the
    // cup.
    const arm = 111 - 17 * lift;
    return ball({
      eyes: isAwake ? EYES.wide : lift > 0.6 ? EYES.shut : EYES.tired,
      mouth: isAwake ? MOUTHS.smile : MOUTHS.flat,
      arms: { front: `M36 88q2 ${arm - 88} 26 ${arm - 88}m62 ${88 - arm}q-2 ${arm - 88}-26 ${arm - 88}` },
      front: thing('☕', 58, 84 - 17 * lift, 46, -14 * lift),
    });
  },
  'otter-laugh': (time) => {
    // Four whole swings, so the last frame meets the first. The absolute value below makes eight
    // bounces of them.
    const shake = Math.sin(time * 8 * Math.PI);
    const fall = (time * 2) % 1;
    return `<g transform="translate(0 ${(2 * Math.abs(shake)).toFixed(2)})">${otter({
      tilt: -7 + 4 * shake,
      eyes: EYES.happy,
      mouth: MOUTHS.laugh,
      arms: 'M52 92q-8 18 16 20m40-20q8 18-16 20',
      front: tears([40, 46 + 12 * fall], [120, 46 + 12 * fall]),
    })}</g>`;
  },
  'otter-facepalm': (time) => {
    const up = between(time, 0.1, 0.25) - between(time, 0.88, 1);
    // Starts only when the paw has arrived, at 0.25, where the sine is 0, so the head does not
    // jump. The exact comparison works because `between` clamps to 1.
    const shake = up === 1 ? Math.sin((time - 0.25) * 6 * Math.PI) : 0;
    const [x, y] = [126 - 24 * up, 104 - 58 * up];
    return otter({
      tilt: 5 * up + 4 * shake,
      eyes: EYES.shut,
      mouth: MOUTHS.frown,
      arms: 'M52 92q-10 8-8 20',
      front: paw(x, y, up),
    });
  },
  'otter-bitcoin': (time) => {
    const flight = Math.min(1, time / 0.7);
    // A parabola: 0 at both ends and 1 at half the flight, at time 0.35, when the coin is at y 16
    // instead of 56.
    const height = 4 * flight * (1 - flight);
    return otter({
      eyes: time > 0.7 ? EYES.happy : EYES.open,
      mouth: time > 0.7 ? MOUTHS.laugh : MOUTHS.smile,
      arms: `M52 92q-10 8-8 20M108 94q24 0 28-${(24 + 4 * height).toFixed(1)}`,
      behind: coin(138, 56 - 40 * height, flight * 6 * Math.PI),
    });
  },
};

/** The moments of the animations that their stills show. */
export const MOMENTS = { 'otter-facepalm': 0.4, 'otter-bitcoin': 0.9, 'coffee-animation': 0.45 };

/** From 0 to 1, gently, while the time goes from `start` to `end`. */
function between(time, start, end) {
  // Clamping holds the value at 0 before `start` and at 1 after `end`, which lets callers subtract
  // one call from another. `start` must be less than `end`. A quarter of the way gives 0.0625 ×
  // 2.5 = 0.156, and halfway gives 0.5.
  const part = Math.min(1, Math.max(0, (time - start) / (end - start)));
  return part * part * (3 - 2 * part);
}

function paw(x, y, up) {
  // Fingers appear once the paw is past half its way up. The arm and they come before the circle,
  // which covers where they join.
  const fingers = up > 0.5 ? line(`m${x - 9} ${y - 7}-12-3m9 10h-13m15 7-11 4`, 7, '#7d5236') : '';
  return `${line(`M110 98Q132 88 ${x + 4} ${y + 4}`, 11, '#7d5236')}${fingers}<circle cx="${x}" cy="${y}" r="12" fill="#7d5236"/>`;
}
