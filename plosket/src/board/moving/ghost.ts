/*
 * Draws the copy of a card that hangs from the pointer and flies it to its place at the end.
 * `follow` runs once a frame and derives growth, tilt and sway from the time and the sideways
 * speed. `flyTo` animates to an element and then removes the copy, unless a newer flight has
 * begun. Where motion is to be calm, the copy only follows the pointer and vanishes without a
 * flight.
 */
import { type Clock, pause } from '../../../../lib/flow/clock.ts';
import type { Point } from './card-places.ts';
import { isCalm } from './slide.ts';

const LIFT_MS = 150;
const TILT_DEGREES = 2;
const MOST_SWAY_DEGREES = 3;
const MOST_TILT_DEGREES = 5;
const GROWTH = 0.04;
/** A hidden window ends no animation. */
const FLIGHT_GRACE_MS = 120;

/** A card's picture that hangs from the pointer. */
export type Ghost = {
  /** Once in each frame. */
  follow(at: Point, now: number): void;
  /** Resolves when it has arrived, and is gone. */
  flyTo(place: Element | null, milliseconds: number): Promise<void>;
  remove(): void;
};

export function createGhost(clock: Clock, tile: HTMLElement, start: Point): Ghost {
  const { ownerDocument: document } = tile;
  const { left, top, width } = tile.getBoundingClientRect();
  const [dx, dy] = [start.x - left, start.y - top];
  // A card 240 pixels wide that is taken 60 from its left rests at 2 degrees, and one taken at 180
  // rests at -2.
  const rest = dx < width / 2 ? TILT_DEGREES : -TILT_DEGREES;
  let [tilt, sway] = [0, 0];
  let last: { readonly x: number; readonly now: number } | null = null;
  let liftedAt = 0;
  let flights = 0;

  const ghost = tile.cloneNode(true) as HTMLElement;
  for (const name of ['href', 'aria-current', 'tabindex']) ghost.removeAttribute(name);
  ghost.classList.add('drag-ghost');
  ghost.ariaHidden = 'true';
  // An inert element isn't hit by `elementFromPoint`, which would otherwise find the ghost instead
  // of the column below it.
  ghost.inert = true;
  Object.assign(ghost.style, {
    width: `${width}px`,
    transformOrigin: `${dx}px ${dy}px`,
    transform: `translate(${left}px, ${top}px)`,
  });
  document.body.append(ghost);

  return {
    follow({ x, y }, now) {
      if (!last) liftedAt = now;
      else if (now > last.now) sway = 0.75 * sway + (0.25 * (x - last.x)) / (now - last.now);
      last = { x, now };
      const place = `translate(${x - dx}px, ${y - dy}px)`;
      if (isCalm(ghost)) {
        ghost.style.transform = place;
        return;
      }
      // Fast at first, then slower: after 75 of the 150 ms the lift is at 0.875.
      const lifted = 1 - (1 - Math.min(1, (now - liftedAt) / LIFT_MS)) ** 3;
      const target = limit(rest + limit(sway * 2, MOST_SWAY_DEGREES), MOST_TILT_DEGREES);
      tilt += (target - tilt) / 4;
      ghost.style.transform = `${place} rotate(${tilt * lifted}deg) scale(${1 + GROWTH * lifted})`;
    },
    async flyTo(place, milliseconds) {
      const flight = ++flights;
      if (place && ghost.isConnected && !document.hidden && !isCalm(ghost)) {
        const { left: x, top: y } = place.getBoundingClientRect();
        const transform = `translate(${x}px, ${y}px) rotate(0deg) scale(1)`;
        const animation = ghost.animate(
          { transform, boxShadow: 'none' },
          { duration: milliseconds, easing: 'cubic-bezier(0.2, 0, 0, 1)', fill: 'forwards' },
        );
        // The pause wins when the animation doesn't finish in time, so the caller isn't left
        // waiting.
        await Promise.race([animation.finished.catch(() => {}), pause(clock, milliseconds + FLIGHT_GRACE_MS)]);
      }
      // A flight that was overtaken leaves the ghost to the newer one.
      if (flight === flights) ghost.remove();
    },
    remove: () => ghost.remove(),
  };
}

const limit = (value: number, most: number) => Math.max(-most, Math.min(most, value));
