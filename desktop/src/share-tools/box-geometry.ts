import { clamp } from '../../../lib/clamp.ts';
import type { CaptureSource } from '../../../lib/desktop-bridge.ts';
import type { Display, Point, Rect } from '../shell/shell.ts';
import { intersect } from './displays.ts';

/** Places and shapes of the boxes that hide a part of the shared screen from other members. */

type Size = Pick<Rect, 'width' | 'height'>;

const CORNERS = ['nw', 'ne', 'sw', 'se'] as const;
export type Corner = (typeof CORNERS)[number];
export const isCorner = (value: unknown): value is Corner => CORNERS.some((corner) => corner === value);

/** The bar at the top of a box, with its buttons. The person moves the box by it. */
const BAR = 30;
/** The square in each corner by which the person resizes the box. */
const GRIP = 18;
const EDGE = 5;
const SMALLEST: Size = { width: 160, height: 64 };
const USUAL: Size = { width: 360, height: 220 };
const LARGEST = 8000;
const FARTHEST = 32_000;
/** The space between a new box and the edges of a small screen. */
const AROUND = 40;
/** Each new box lies so far beside the one before. The seventh begins again in the middle. */
const STEP = 24;
const STEPS = 6;

export const clampBox = ({ x, y, width, height }: Rect, smallest: Size = SMALLEST): Rect => ({
  x: clamp(Math.round(x), -FARTHEST, FARTHEST),
  y: clamp(Math.round(y), -FARTHEST, FARTHEST),
  width: clamp(Math.round(width), smallest.width, LARGEST),
  height: clamp(Math.round(height), smallest.height, LARGEST),
});

/** A new box in the middle of a screen, beside the `count` that are there. */
export function placeBox(area: Rect, count = 0): Rect {
  const width = Math.min(USUAL.width, Math.max(SMALLEST.width, area.width - AROUND));
  const height = Math.min(USUAL.height, Math.max(SMALLEST.height, area.height - AROUND));
  const step = (count % STEPS) * STEP;
  const [x, y] = [area.x + (area.width - width) / 2 + step, area.y + (area.height - height) / 2 + step];
  return clampBox({ x, y, width, height });
}

/** The parts of a box that are a window. Clicks elsewhere go to the programs beneath. */
export function boxShape(size: Size): readonly Rect[] {
  const [width, height] = [Math.round(size.width), Math.round(size.height)];
  const middle = height - BAR - EDGE;
  if (width <= 2 * GRIP || middle <= 0) return [{ x: 0, y: 0, width: Math.max(1, width), height: Math.max(1, height) }];
  return [
    { x: 0, y: 0, width, height: BAR },
    { x: 0, y: height - EDGE, width, height: EDGE },
    { x: 0, y: BAR, width: EDGE, height: middle },
    { x: width - EDGE, y: BAR, width: EDGE, height: middle },
    { x: 0, y: height - GRIP, width: GRIP, height: GRIP },
    { x: width - GRIP, y: height - GRIP, width: GRIP, height: GRIP },
  ];
}

/** Keeps a box below the pointer that has taken hold of it at `offset`. */
export const moveTo = (cursor: Point, offset: Point, { width, height }: Rect): Rect =>
  clampBox({ x: cursor.x - offset.x, y: cursor.y - offset.y, width, height });

/** Resizes a box from one corner, while the opposite one stays where it is. */
export function resizeFrom(corner: Corner, from: Rect, dx: number, dy: number): Rect {
  const [isWest, isNorth] = [corner.endsWith('w'), corner.startsWith('n')];
  const width = clamp(Math.round(from.width + (isWest ? -dx : dx)), SMALLEST.width, LARGEST);
  const height = clamp(Math.round(from.height + (isNorth ? -dy : dy)), SMALLEST.height, LARGEST);
  const x = from.x + (isWest ? from.width - width : 0);
  const y = from.y + (isNorth ? from.height - height : 0);
  return clampBox({ x, y, width, height });
}

/**
 * Systems place a window that lies on two displays by the scale of one of them: on the other it would be beside what it
 * hides. So a box lies on one, and is resized no further than to its edge.
 */
export function onOneDisplay(bounds: Rect, display: Rect, isResized = false): Rect {
  const left = intersect(bounds, display);
  if (isResized && left.width > 0 && left.height > 0) return left;
  const [width, height] = [Math.min(bounds.width, display.width), Math.min(bounds.height, display.height)];
  const x = clamp(bounds.x, display.x, display.x + display.width - width);
  const y = clamp(bounds.y, display.y, display.y + display.height - height);
  return { x, y, width, height };
}

/** The screen or window that the person has chosen to share, as the engine names it. */
export type ChosenSource = { readonly id: string; readonly displayId?: string | undefined };

const WINDOW = /^window:\d+:\d+$/;

/** Null when it is not known what the share shows. The page covers the whole share then while there is a box. */
export function captureOf({ id, displayId }: ChosenSource, displays: readonly Display[]): CaptureSource | null {
  if (WINDOW.test(id)) return { kind: 'window', captureId: id };
  if (!id.startsWith('screen:')) return null;
  const only = displays.length === 1 ? displays[0] : undefined;
  const display = displayId ? displays.find((each) => each.id === displayId) : only;
  return display ? { kind: 'screen', displayId: display.id } : null;
}

/** The bounds of a shared screen, over which other members' drawings lie. */
export const overlayBounds = (capture: CaptureSource | null, displays: readonly Display[]): Rect | undefined =>
  capture?.kind === 'screen' ? displays.find(({ id }) => id === capture.displayId)?.bounds : undefined;
