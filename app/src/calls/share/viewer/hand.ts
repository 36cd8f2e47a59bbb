/*
 * Turns pointer, wheel and key events on the viewport into changes of the zoom or calls to the
 * pen. Pressed pointers are kept from pointerdown until their capture is lost, and at most one of
 * them is the drawer. A drawing pointer feeds the pen; otherwise one pointer moves the picture and
 * two pinch it.
 */
import type { SharePoint } from '../../../../../lib/calls/signals/share-annotation.ts';
import { clamp } from '../../../../../lib/clamp.ts';
import type { MarkPen } from '../marks/mark-pen.ts';
import { WHOLE, type Zoom, zoomBy } from './zoom.ts';

export type HandNeeds = {
  readonly pen: MarkPen;
  /** Whether a press draws. */
  draws(): boolean;
  /** The picture, as large as it is seen now. */
  picture(): DOMRect;
  zoom(change: (zoom: Zoom) => Zoom): void;
  /** A press of any kind has ended. */
  clicked(): void;
};

const BUTTON_STEP = 1.25;
const WHEEL_STEP = 1.1;
const ARROW_PX = 50;

/**
 * Measures the first two points alone. Zero means that there is no pair, which onPointerMove takes
 * as a reason to pan.
 */
const distance = ([one, other]: readonly SharePoint[]) =>
  one && other ? Math.hypot(one.x - other.x, one.y - other.y) : 0;

/** What mouse, fingers and keys do with a shared picture: make it larger, move it, or draw on it. */
export function createHand({ pen, draws, picture, zoom, clicked }: HandNeeds) {
  const pressed = new Map<number, SharePoint>();
  let drawer: number | null = null;

  /** From the middle of the window, where the picture stands by itself. */
  function spotOf({ clientX, clientY, currentTarget }: MouseEvent): SharePoint {
    const { x, y, width, height } = (currentTarget as HTMLElement).getBoundingClientRect();
    return { x: clientX - x - width / 2, y: clientY - y - height / 2 };
  }

  // Measured on the picture as seen, so the zoom cancels out: with its left edge at -100 and 1000
  // wide, a clientX of 400 gives 0.5.
  function partOf({ clientX, clientY }: MouseEvent): SharePoint {
    const { x, y, width, height } = picture();
    return { x: (clientX - x) / width, y: (clientY - y) / height };
  }

  const magnify = (factor: number, spot?: SharePoint) => zoom((now) => zoomBy(now, factor, spot));
  const move = (x: number, y: number) => zoom((now) => ({ ...now, x: now.x + x, y: now.y + y }));
  const whole = () => zoom(() => WHOLE);
  const keys: Readonly<Record<string, () => void>> = {
    '+': () => magnify(BUTTON_STEP),
    '=': () => magnify(BUTTON_STEP),
    '-': () => magnify(1 / BUTTON_STEP),
    '0': whole,
    // The picture moves against the arrow, so that the view goes the way it points.
    ArrowLeft: () => move(ARROW_PX, 0),
    ArrowRight: () => move(-ARROW_PX, 0),
    ArrowUp: () => move(0, ARROW_PX),
    ArrowDown: () => move(0, -ARROW_PX),
  };

  return {
    closer: () => magnify(BUTTON_STEP),
    farther: () => magnify(1 / BUTTON_STEP),
    whole,
    onKeyDown(event: KeyboardEvent): void {
      const act = keys[event.key];
      // With a modifier held, the key stays with the browser, such as Ctrl and plus for its own
      // zoom.
      if (!act || event.ctrlKey || event.metaKey || event.altKey) return;
      event.preventDefault();
      act();
    },
    onWheel(event: WheelEvent): void {
      event.preventDefault();
      if (event.deltaY !== 0) magnify(event.deltaY < 0 ? WHEEL_STEP : 1 / WHEEL_STEP, spotOf(event));
    },
    onPointerDown(event: PointerEvent): void {
      // While somebody draws, further fingers are ignored, so a line cannot turn into a pinch.
      if (event.button !== 0 || drawer !== null) return;
      const { pointerId } = event;
      if (draws()) {
        const part = partOf(event);
        // In drawing mode a press beside the picture does nothing, not even pan.
        if (clamp(part.x, 0, 1) !== part.x || clamp(part.y, 0, 1) !== part.y) return;
        drawer = pointerId;
        pen.begin(part);
      }
      pressed.set(pointerId, spotOf(event));
      // Keeps the moves coming when the pointer leaves the viewport, and brings the
      // lostpointercapture that cleans up below.
      (event.currentTarget as HTMLElement).setPointerCapture(pointerId);
    },
    onPointerMove(event: PointerEvent): void {
      const { pointerId } = event;
      const before = pressed.get(pointerId);
      if (!before) return;
      if (pointerId === drawer) {
        const { x, y } = partOf(event);
        // Past the edge the line runs on along it, within 0 to 1.
        pen.move({ x: clamp(x, 0, 1), y: clamp(y, 0, 1) });
        return;
      }
      // Taken before the new spot is stored, to compare old and new: fingers going from 100 to 120
      // pixels apart magnify by 1.2.
      const apart = distance([...pressed.values()]);
      const spot = spotOf(event);
      pressed.set(pointerId, spot);
      if (apart > 0) magnify(distance([...pressed.values()]) / apart, spot);
      else move(spot.x - before.x, spot.y - before.y);
    },
    onClick: clicked,
    /** Also when the system takes the pointer away. */
    onLostPointerCapture({ pointerId }: PointerEvent): void {
      pressed.delete(pointerId);
      if (pointerId !== drawer) return;
      drawer = null;
      pen.end();
    },
  };
}
