import type { Clock } from '../../../lib/flow/clock.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';

/** Tells whether the person sits at the window. What comes in while they are away counts as unread. */
export type Attendance = {
  readonly isThere: boolean;
  /** The listener is told when the person comes back. */
  onReturn(listener: () => void): () => void;
};

/** A person who has touched nothing for so long has left, or looks elsewhere. */
const GONE_AFTER_MS = 5 * 60_000;
const TOUCHES = ['pointermove', 'pointerdown', 'wheel', 'keydown'];

export function followAttendance(window: Pick<Window, 'addEventListener' | 'document'>, clock: Clock): Attendance {
  const returned = createListeners('attendance');
  let touchedAt = clock.steadyMs();
  const isTouched = () => clock.steadyMs() - touchedAt < GONE_AFTER_MS;

  function touch(): void {
    const wasGone = !isTouched();
    touchedAt = clock.steadyMs();
    if (wasGone) returned.tell();
  }

  const listening = { capture: true, passive: true };
  for (const type of TOUCHES) window.addEventListener(type, touch, listening);
  // a person who brings the window to the front may look without touching it
  window.addEventListener('focus', touch);
  return {
    get isThere() {
      const { document } = window;
      return document.visibilityState === 'visible' && document.hasFocus() && isTouched();
    },
    onReturn: returned.add,
  };
}
