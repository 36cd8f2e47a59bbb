import type { Display, Point, Rect } from '../shell/shell.ts';

/** The display with the largest part of these bounds. Undefined when they lie on none. */
export function displayUnder(bounds: Rect, displays: readonly Display[]): Display | undefined {
  const [most] = displays
    .map((display) => ({ display, shared: sharedArea(bounds, display.bounds) }))
    .filter(({ shared }) => shared > 0)
    .toSorted((one, other) => other.shared - one.shared);
  return most?.display;
}

export function displayNearest(point: Point, displays: readonly Display[]): Display | undefined {
  const away = ({ bounds: { x, y, width, height } }: Display) =>
    Math.hypot(Math.max(x - point.x, 0, point.x - x - width), Math.max(y - point.y, 0, point.y - y - height));
  return displays.toSorted((one, other) => away(one) - away(other))[0];
}

export function intersect(one: Rect, other: Rect): Rect {
  const [x, y] = [Math.max(one.x, other.x), Math.max(one.y, other.y)];
  const right = Math.min(one.x + one.width, other.x + other.width);
  const bottom = Math.min(one.y + one.height, other.y + other.height);
  return { x, y, width: right - x, height: bottom - y };
}

function sharedArea(one: Rect, other: Rect): number {
  const { width, height } = intersect(one, other);
  return Math.max(0, width) * Math.max(0, height);
}
