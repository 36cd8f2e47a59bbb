import { clamp } from '../../../../../../lib/clamp.ts';
import type { QuendleDesktop, Rect } from '../../../../../../lib/desktop-bridge.ts';
import type { Corner, Moves } from '../windows/grip.tsx';

const SMALLEST = { width: 460, height: 200 };
const LARGEST = 8000;

export type FrameMoves = Moves & { readonly isHeld: boolean };

/** The desktop moves the window after the real pointer: what the page hears of it lags behind a window that moves below it. */
export function frameMoves(window: Window, act: QuendleDesktop['shareAreaAction']): FrameMoves {
  let isHeld = false;
  let held: { readonly corner: Corner; readonly x: number; readonly y: number; readonly bounds: Rect } | null = null;
  const boundsNow = (): Rect => ({
    x: window.screenX,
    y: window.screenY,
    width: window.outerWidth,
    height: window.outerHeight,
  });
  return {
    get isHeld() {
      return isHeld;
    },
    grab(corner, { screenX: x, screenY: y }) {
      isHeld = true;
      act('passthrough', false);
      held = corner && { corner, x, y, bounds: boundsNow() };
      if (!corner) act('move-start', { x, y });
    },
    drag({ screenX, screenY }) {
      if (held) act('bounds', resize(held.bounds, held.corner, screenX - held.x, screenY - held.y));
      else act('move');
    },
    release({ screenX: x, screenY: y }) {
      isHeld = false;
      if (!held) act('move-end', { x, y });
    },
    nudge(corner, dx, dy) {
      const bounds = boundsNow();
      const moved = { ...bounds, x: bounds.x + dx, y: bounds.y + dy };
      act('bounds', corner ? resize(bounds, corner, dx, dy) : moved);
    },
  };
}

/** The other corner stays where it is. */
function resize({ x, y, width, height }: Rect, corner: Corner, dx: number, dy: number): Rect {
  const [isWest, isNorth] = [corner.endsWith('w'), corner.startsWith('n')];
  const wide = clamp(width + (isWest ? -dx : dx), SMALLEST.width, LARGEST);
  const high = clamp(height + (isNorth ? -dy : dy), SMALLEST.height, LARGEST);
  return { x: isWest ? x + width - wide : x, y: isNorth ? y + height - high : y, width: wide, height: high };
}
