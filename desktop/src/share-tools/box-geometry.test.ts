/*
 * Checks the box arithmetic with worked numbers: first placing, resizing and keeping to one
 * display, then the parts of a box that take clicks, and last the match between a chosen source
 * and a display. The functions are pure, so each case stands alone.
 */
import { expect, test } from 'vitest';
import type { Display, Rect } from '../shell/shell.ts';
import { boxShape, captureOf, onOneDisplay, placeBox, resizeFrom } from './box-geometry.ts';

const rect = (x: number, y: number, width: number, height: number): Rect => ({ x, y, width, height });
const FULL_HD = rect(0, 0, 1920, 1080);
const display = (id: string, bounds = FULL_HD): Display => ({ id, bounds, workArea: bounds, scaleFactor: 1 });

// In the first row the middle is x = (1366 - 360) / 2 = 503 and the step is 5 * 24 = 120, which
// gives 623. Dragging `ne` by -90 would leave a width of 110, so it becomes 160 while x stays 500.
test.each([
  ['beside others', placeBox(rect(0, 40, 1366, 728), 5), rect(623, 414, 360, 220)],
  ['in the middle again', placeBox(rect(0, 0, 1920, 1040), 6), rect(780, 410, 360, 220)],
  ['on a tiny screen', placeBox(rect(0, 0, 300, 90)), rect(20, 13, 260, 64)],
  ['resized from a corner', resizeFrom('ne', rect(500, 300, 200, 100), -90, 70), rect(500, 336, 160, 64)],
  ['resized below the least', resizeFrom('nw', rect(100, 100, 200, 100), 100, 0), rect(140, 100, 160, 100)],
  ['moved over an edge', onOneDisplay(rect(1800, -20, 360, 220), FULL_HD), rect(1560, 0, 360, 220)],
  ['resized over an edge', onOneDisplay(rect(1800, 20, 360, 220), FULL_HD, true), rect(1800, 20, 120, 220)],
  ['larger than the display', onOneDisplay(rect(-50, 10, 3000, 220), FULL_HD), rect(0, 10, 1920, 220)],
])('a box %s', (_case, box, expected) => expect(box).toEqual(expected));

test('a box can be pressed at its bar, its edge and its corners, and nowhere else', () => {
  // Right and lower bounds are excluded, so a bar 30 high takes y = 29 but not y = 30.
  const takes = (size: Rect, x: number, y: number) =>
    boxShape(size).some((part) => x >= part.x && x < part.x + part.width && y >= part.y && y < part.y + part.height);
  const box = rect(0, 0, 360, 220);
  const points = [
    [100, 29, true],
    [100, 30, false],
    [4, 100, true],
    [5, 100, false],
    [10, 210, true],
    [20, 210, false],
  ];
  for (const [x, y, isTaken] of points) expect(takes(box, Number(x), Number(y)), `${x}, ${y}`).toBe(isTaken);
  // A width of 36 is just two grips, and a height of 35 just bar and edge, so the whole box is one
  // part.
  for (const small of [rect(0, 0, 36, 100), rect(0, 0, 200, 35)]) expect(boxShape(small)).toEqual([small]);
});

test('the program knows which display the person shares only when there is no doubt', () => {
  const two = [display('1'), display('2', rect(1920, 0, 1280, 800))];
  const cases = [
    [{ id: 'window:12:0' }, two, { kind: 'window', captureId: 'window:12:0' }],
    [{ id: 'screen:356:0', displayId: '2' }, two, { kind: 'screen', displayId: '2' }],
    [{ id: 'screen:356:0', displayId: '3' }, two, null],
    [{ id: 'screen:356:0' }, two, null],
    [{ id: 'screen:356:0' }, [display('1')], { kind: 'screen', displayId: '1' }],
    [{ id: 'web-contents-media-stream://1:2' }, [display('1')], null],
  ] as const;
  for (const [source, displays, expected] of cases) expect(captureOf(source, displays)).toEqual(expected);
});
