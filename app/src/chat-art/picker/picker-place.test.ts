/*
 * Checks where the picker is placed and which reduced layouts it gets, one row for each situation.
 * A row gives the window, the button and perhaps a message box, then left, top, width and height,
 * followed by the layouts expected.
 */
import { expect, test } from 'vitest';
import { placePicker } from './picker-place.ts';

const window = (width: number, height: number) => ({ left: 0, top: 0, width, height });
/** A button or a box from one height to another, that ends at `right`. */
const between = (top: number, bottom: number, right: number) => ({
  left: right - 40,
  top,
  width: 40,
  height: bottom - top,
});

// In the first row the message box starts at 720, so the picker ends at 712; with a height of 540
// its top is 172.
test.each([
  ['above the message box', window(1280, 800), between(728, 768, 420), between(720, 800, 900), [8, 172, 460, 540]],
  ['below a message', window(1280, 800), between(120, 150, 900), null, [440, 158, 460, 540]],
  [
    'folded, where a low window leaves little room',
    window(900, 640),
    between(300, 330, 890),
    null,
    [430, 338, 460, 294, 'compact'],
  ],
  ['as wide as a phone', window(600, 800), between(740, 780, 590), between(730, 800, 600), [6, 272, 584, 450, 'phone']],
  [
    'over everything, where neither side has room',
    window(900, 380),
    between(170, 200, 800),
    null,
    [340, 8, 460, 356, 'compact'],
  ],
] as const)('the picker stands %s', (_where, view, anchor, composer, expected) => {
  const { left, top, width, height, isCompact, isPhone } = placePicker({ view, anchor, composer });
  // A row that names no layout thus also checks that both flags are false.
  const layout = [...(isCompact ? ['compact'] : []), ...(isPhone ? ['phone'] : [])];
  expect([left, top, width, height, ...layout]).toEqual(expected);
});
