import type { Clock } from '../../../../lib/flow/clock.ts';

/** A finger that stays for so long wants to see more, unless it slides away. */
const HOLD_MS = 450;
const SLIDE_PIXELS = 8;

type Press = PointerEvent & { readonly currentTarget: HTMLElement };

/** Acts while the finger is still down. With a mouse, people press. */
export function whenHeld(press: Press, clock: Clock, act: (held: HTMLElement) => void): void {
  const { pointerType, currentTarget: held, clientX, clientY } = press;
  if (pointerType === 'mouse') return;
  const over = new AbortController();
  const { signal } = over;
  const end = () => over.abort();
  const stop = clock.later(() => {
    end();
    if (!held.isConnected) return;
    ignoreClick(held.ownerDocument);
    act(held);
  }, HOLD_MS);
  signal.addEventListener('abort', stop);
  for (const type of ['pointerup', 'pointercancel', 'pointerleave'] as const) {
    held.addEventListener(type, end, { signal });
  }
  const slide = (move: PointerEvent) =>
    Math.hypot(move.clientX - clientX, move.clientY - clientY) > SLIDE_PIXELS && end();
  held.addEventListener('pointermove', slide, { signal });
}

/** The one that ends this press: it would land on whatever has opened under the finger. */
function ignoreClick(document: Document): void {
  const over = new AbortController();
  const heard = { capture: true, signal: over.signal };
  const ignore = (event: MouseEvent) => {
    // a key presses buttons as well
    if (event.detail === 0) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    over.abort();
  };
  document.addEventListener('click', ignore, heard);
  document.addEventListener('pointerdown', () => over.abort(), heard);
}
