import type { Clock } from '../../../../lib/flow/clock.ts';
import type { Life } from '../../../../lib/flow/life.ts';
import { createTimer } from '../../../../lib/flow/timer.ts';

/** A person who slips past the edge comes back, and a finger has left the screen before its press counts. */
const LEFT_AFTER_MS = 1000;
/** A person who has chosen a room goes on in the room, and leaves the pointer or the focus where it was. */
const RESTS_AFTER_MS = 10_000;

/**
 * Follows whether the person uses the list with the pointer or the keyboard, and may be about to press something there. `onLeft`
 * runs once this is over.
 */
export function followUse(
  life: Pick<Life, 'signal' | 'onClose'>,
  element: HTMLElement,
  { clock, onLeft }: { readonly clock: Clock; readonly onLeft: () => void },
): () => boolean {
  let isPointedAt = false;
  let isInUse = false;
  const leaving = createTimer(clock, () => {
    isInUse = false;
    onLeft();
  });
  life.onClose(leaving.stop);

  function look(): void {
    const isThere = isPointedAt || element.contains(element.ownerDocument.activeElement);
    isInUse ||= isThere;
    if (isInUse) leaving.set(isThere ? RESTS_AFTER_MS : LEFT_AFTER_MS);
  }
  const follow = (events: readonly string[], hear: () => void) => {
    for (const event of events) element.addEventListener(event, hear, { signal: life.signal, passive: true });
  };
  follow(['pointerenter', 'pointermove'], () => {
    isPointedAt = true;
    look();
  });
  follow(['pointerleave'], () => {
    isPointedAt = false;
    look();
  });
  follow(['focusin', 'focusout', 'keydown'], look);
  return () => isInUse;
}
