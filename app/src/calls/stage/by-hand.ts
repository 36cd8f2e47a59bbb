import { clamp } from '../../../../lib/clamp.ts';
import type { Corner, Rect } from './layout.ts';

const SHORTEST_SWIPE = 64;
/** A swipe goes so much further sideways than up or down. */
const SIDEWAYS = 1.5;

const isOnControl = ({ target }: Event) => (target as Element).closest('button, input, a') !== null;

/** Follows a pointer by how far it has gone. `done` is not told of one that the system took over, `ended` of each. */
export function follow(
  event: PointerEvent,
  move: (x: number, y: number) => void,
  done: (x: number, y: number) => void,
  ended = () => {},
): void {
  const element = event.currentTarget as HTMLElement;
  const { pointerId, clientX, clientY } = event;
  const over = new AbortController();
  const listen = (type: 'pointermove' | 'pointerup' | 'pointercancel', run: (x: number, y: number) => void) =>
    element.addEventListener(
      type,
      (next) => next.pointerId === pointerId && run(next.clientX - clientX, next.clientY - clientY),
      { signal: over.signal },
    );
  const finish = () => {
    over.abort();
    ended();
  };
  element.setPointerCapture(pointerId);
  listen('pointermove', move);
  listen('pointercancel', finish);
  listen('pointerup', (x, y) => {
    finish();
    done(x, y);
  });
}

/** A finger turns the pages of the gallery. */
export function swipe(event: PointerEvent, turnBy: (pages: number) => void): void {
  if (event.pointerType !== 'touch' || isOnControl(event)) return;
  follow(
    event,
    () => {},
    (x, y) => {
      if (Math.abs(x) >= SHORTEST_SWIPE && Math.abs(x) > SIDEWAYS * Math.abs(y)) turnBy(x < 0 ? 1 : -1);
    },
  );
}

/** One's own picture is pulled over the other person's, and comes to rest in the nearest corner of it. */
export function dragSelf(event: PointerEvent, around: Rect, moveTo: (corner: Corner) => void): void {
  if (event.button !== 0 || isOnControl(event)) return;
  event.preventDefault();
  const tile = event.currentTarget as HTMLElement;
  const { offsetLeft: left, offsetTop: top, offsetWidth: width, offsetHeight: height } = tile;
  const within = (value: number, from: number, size: number) => clamp(value, from, from + size);
  const placeAt = (x: number, y: number) => ({
    x: within(left + x, around.x, around.width - width),
    y: within(top + y, around.y, around.height - height),
  });
  tile.dataset.dragging = '';
  follow(
    event,
    (dx, dy) => {
      const { x, y } = placeAt(dx, dy);
      tile.style.translate = `${x - left}px ${y - top}px`;
    },
    (dx, dy) => {
      const { x, y } = placeAt(dx, dy);
      const vertical = y + height / 2 < around.y + around.height / 2 ? 'top' : 'bottom';
      const horizontal = x + width / 2 < around.x + around.width / 2 ? 'left' : 'right';
      moveTo(`${vertical}-${horizontal}`);
    },
    () => {
      delete tile.dataset.dragging;
      tile.style.translate = '';
    },
  );
}
