/*
 * Checks the arithmetic and the timing behind the covers without any screen, with made-up
 * displays, boxes, frames and clocks. The planning cases turn boxes in desktop units into
 * rectangles in picture pixels, or into a cover for the whole picture with its reason. The later
 * cases feed times in order to small objects with a memory: what a box has left, when a frame was
 * captured, and whether the whole screen is changing. In those the order of the calls matters,
 * because each answer depends on the ones before.
 */
import { expect, test } from 'vitest';
import type { Rect } from '../../../../../../lib/desktop-bridge.ts';
import { NOTHING_HIDDEN, picturePrepared } from '../preview/preparation.ts';
import { createCaptureTime } from './capture-time.ts';
import { type Plan, planRedaction, type Scene, scaleRedaction, windowShareRefusal } from './plan.ts';
import { createRedactionHold } from './redaction-hold.ts';
import { FrameJump } from './screen-change.ts';

const rect = (x: number, y: number, width: number, height: number): Rect => ({ x, y, width, height });
const display = (id: string, bounds: Rect, scaleFactor = 1) => ({ id, bounds, scaleFactor });
const left = display('1', rect(0, 0, 1920, 1080));
/**
 * Touches the left display at x = 1920 but has another scale, so a box across that edge has no
 * single scale.
 */
const right = display('2', rect(1920, 0, 1280, 800), 1.5);
const FULL_HD = { width: 1920, height: 1080 };

/**
 * Starts from a scene in which the box can be placed. A case overrides just the part it is about.
 */
const plan = (scene: Partial<Scene>): Plan =>
  planRedaction({
    displays: [left, right],
    source: { kind: 'screen', displayId: '1' },
    surface: 'monitor',
    isSettling: false,
    frame: FULL_HD,
    rects: [rect(100, 100, 200, 100)],
    ...scene,
  });
const boxes = (...rects: Rect[]): Plan => ({ mode: 'boxes', rects });

// The expected boxes are 3 units wider on each side, then rounded outwards. At twice the pixels,
// 100 to 300 becomes 97 * 2 = 194 to 303 * 2 = 606, which is 412 wide.
test('what lies below a box is black in the picture, and never less than that', () => {
  expect(plan({})).toEqual(boxes(rect(97, 97, 206, 106)));
  expect(plan({ frame: { width: 3840, height: 2160 } })).toEqual(boxes(rect(194, 194, 412, 212)));
  const source = { kind: 'screen', displayId: '2' } as const;
  const second = plan({ source, rects: [rect(2000, 50, 301, 77)], frame: { width: 1920, height: 1200 } });
  // Counted from the display's own corner: 2000 - 1920 = 80, and (80 - 3) * 1.5 = 115.5 goes down
  // to 115. The right edge is (381 + 3) * 1.5 = 576, hence a width of 461.
  expect(second).toEqual(boxes(rect(115, 70, 461, 125)));
  // over the edge, and on another display
  expect(plan({ rects: [rect(-50, -50, 100, 100), rect(2000, 50, 100, 100)] })).toEqual(boxes(rect(0, 0, 53, 53)));
  // Lies wholly on the other display, so there is nothing to cover in this picture.
  expect(plan({ rects: [rect(2000, 50, 100, 100)] })).toEqual({ mode: 'pass' });
});

test('whatever is in doubt is covered whole, and only while something is to be hidden', () => {
  const across = [rect(1900, 0, 100, 100)];
  // In the first row the box is not even on the shared display. While displays settle, its place
  // is not relied on.
  const doubts: readonly (readonly [scene: Partial<Scene>, reason: string])[] = [
    [{ isSettling: true, rects: [rect(2000, 50, 100, 100)] }, 'settling'],
    [{ rects: across }, 'crossing'],
    [{ source: null }, 'unknown'],
    [{ surface: 'browser' }, 'unknown'],
    [{ surface: 'window' }, 'unknown'],
    [{ surface: 'something' }, 'unknown'],
    [{ source: { kind: 'window', captureId: 'window:1:0' }, surface: 'window' }, 'window'],
    [{ source: { kind: 'screen', displayId: '3' } }, 'geometry'],
    [{ frame: { width: 1920, height: 1200 } }, 'geometry'],
    [{ frame: { width: 0, height: 0 } }, 'geometry'],
    [{ rects: [rect(100, 100, 200, 100), rect(Number.NaN, 0, 10, 10)] }, 'geometry'],
  ];
  for (const [scene, reason] of doubts) {
    expect(plan(scene), reason).toEqual({ mode: 'cover', reason });
    // The same doubt with no box at all lets the picture through, even where the frame has no
    // size.
    expect(plan({ ...scene, rects: [] }), reason).toEqual({ mode: 'pass' });
  }
  const sameScale = [left, { ...right, scaleFactor: 1 }];
  // With equal scales the box is simply cut at the edge of the shared display: 1897 to 1920 is 23
  // wide.
  expect(plan({ rects: across, displays: sameScale })).toEqual(boxes(rect(1897, 0, 23, 103)));
});

test('a part of the picture keeps what is black in it', () => {
  const part = rect(0, 0, 960, 540);
  const small = { width: 480, height: 270 };
  // Half the size: 97 to 303 becomes 48.5 to 151.5, and rounding outwards gives 48 to 152, a width
  // of 104. Rounding to the nearest could bare a strip at an edge.
  expect(scaleRedaction(boxes(rect(97, 97, 206, 106)), part, small)).toEqual(boxes(rect(48, 48, 104, 54)));
  expect(scaleRedaction(boxes(rect(1000, 0, 10, 10)), part, small)).toEqual({ mode: 'pass' });
  // A part without width gives no scale to work with, so everything is covered.
  expect(scaleRedaction(boxes(rect(0, 0, 9, 9)), rect(0, 0, 0, 540), small)).toMatchObject({ reason: 'geometry' });
});

test('a mask whose place is unknown hides everything', () => {
  const masked = (x: number) =>
    picturePrepared({ ...NOTHING_HIDDEN, masks: [{ x, y: 0, width: 0.5, height: 0.5 }] }, FULL_HD).plan;
  // Half of 1920 is 960, and the mask begins one pixel before it. On the right it is cut at the
  // picture's edge, so it is 961 wide and not 962.
  expect(masked(0.5)).toEqual(boxes(rect(959, 0, 961, 541)));
  expect(masked(Number.NaN)).toMatchObject({ mode: 'cover' });
});

// Either sign of a window is enough, the source the desktop names or the surface the browser
// reports, but only while a box is on.
test('a single window is not shared while something is to be hidden', () => {
  const one = (on: boolean) => [{ id: 'a', on, bounds: rect(0, 0, 9, 9) }];
  const source = { kind: 'window', captureId: 'window:1:0' } as const;
  expect(windowShareRefusal({ boxes: one(true), source }, undefined)).toMatch('cannot follow a single app');
  expect(windowShareRefusal({ boxes: one(true), source: null }, 'window')).toMatch('cannot follow a single app');
  expect(windowShareRefusal({ boxes: one(false), source }, 'window')).toBeNull();
  expect(windowShareRefusal({ boxes: one(true), source: null }, 'monitor')).toBeNull();
});

// hold.change() takes the time of the change, hold.at() the capture time of a frame. The box
// leaves at 100 and its old place is let go for frames captured from 500 on, 400 ms later.
test('what a box leaves stays covered until a frame comes that was captured well after it', () => {
  const hold = createRedactionHold();
  const box = (x: number, on = true) => [{ id: 'a', on, bounds: rect(x, 0, 10, 10) }];
  hold.change(box(0), 0);
  expect(hold.at(0)).toEqual([rect(0, 0, 10, 10)]);
  hold.change(box(50), 100);
  // frames are late, and meanwhile the box goes on
  hold.change(box(50), 900);
  // The second rectangle spans the old and the new place, 0 to 60, so the way between them is
  // covered as well.
  expect(hold.at(499)).toEqual([rect(50, 0, 10, 10), rect(0, 0, 60, 10)]);
  expect(hold.at(500)).toEqual([rect(50, 0, 10, 10)]);
  // Switching a box off counts as leaving: off at 600, it still covers at 999 and is gone at 1000.
  hold.change(box(50, false), 600);
  expect(hold.at(999)).toEqual([rect(50, 0, 10, 10)]);
  expect(hold.at(1000)).toEqual([]);

  // A thousand moves within a second must not leave a thousand rectangles to paint, yet the very
  // first place still has to be among what is covered.
  for (let x = 0; x < 1000; x++) hold.change(box(x), 2000 + x);
  const covered = hold.at(2000);
  expect(covered.length).toBeLessThan(300);
  expect(Math.min(...covered.map(({ x }) => x))).toBe(0);
});

test('frames tell when they were captured, however late they come', () => {
  const timeOf = createCaptureTime();
  const came = (timestampMs: number, now: number) => timeOf({ timestamp: 1000 * timestampMs }, now);
  // The second frame sets the smallest gap, 1043 - 33 = 1010. The third comes 1720 after its time
  // but is still put at 66 + 1010 = 1076, and the fourth at 1109.
  expect([came(0, 1020), came(33, 1043), came(66, 1786), came(99, 9000)]).toEqual([1020, 1043, 1076, 1109]);
  const other = { timestamp: 0 };
  // A timestamp lower than the last starts the reckoning anew, so 9500 - 0 is the new gap. Asked
  // again about the same frame, it keeps its answer however late it is.
  expect([timeOf(other, 9500), timeOf(other, 9900)]).toEqual([9500, 9500]);
});

test('a screen that changes as a whole counts as moving until it has stood still for a while', () => {
  const jump = new FrameJump();
  const frame = (changed: number, size = FULL_HD) => ({
    ...size,
    luma: new Uint8Array(100).map((_, index) => (index < changed ? 116 : 100)),
  });
  // Of 100 samples, 39 changing is no jump. From 39 to 79 another 40 change, and that is one.
  expect([jump.next(frame(0), 0), jump.next(frame(39), 33), jump.next(frame(79), 66)]).toEqual([false, false, true]);
  // The jump came at 66, so it counts as moving until 66 + 1500 = 1566. A new size counts at once,
  // even with the same brightness.
  expect([jump.next(frame(79), 1565), jump.next(frame(79), 1566)]).toEqual([true, false]);
  expect(jump.next(frame(79, { width: 1280, height: 720 }), 1600)).toBe(true);
});
