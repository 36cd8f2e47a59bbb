import { clamp } from '../../../../../lib/clamp.ts';

/** How much larger than the window a picture is, and how far it is moved out of its middle, in pixels. */
export type Zoom = { readonly level: number; readonly x: number; readonly y: number };
type Size = { readonly width: number; readonly height: number };
/** Where one looks: from the middle. */
type Spot = { readonly x: number; readonly y: number };

export const WHOLE: Zoom = { level: 1, x: 0, y: 0 };
export const MOST_ZOOM = 8;

/** The spot stays where it is. */
export function zoomBy({ level, x, y }: Zoom, factor: number, spot: Spot = { x: 0, y: 0 }): Zoom {
  const next = clamp(level * factor, 1, MOST_ZOOM);
  const ratio = next / level;
  return { level: next, x: spot.x - (spot.x - x) * ratio, y: spot.y - (spot.y - y) * ratio };
}

/** Its edges never come into the window as long as it is larger. `picture` is its size without any zoom. */
export function keepInWindow({ level, x, y }: Zoom, picture: Size, window: Size): Zoom {
  const within = (value: number, size: number, free: number) => {
    const most = Math.max(0, (size * level - free) / 2);
    return clamp(value, -most, most);
  };
  return { level, x: within(x, picture.width, window.width), y: within(y, picture.height, window.height) };
}
