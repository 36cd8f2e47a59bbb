/*
 * Turns pointer events on the board into a carried card. A press starts in `begin`, and `follow`
 * listens on the window until it ends: a mouse or pen lifts the card by moving, a finger by
 * resting. From then on `carryCard` does the work and reads the latest pointer from here. There is
 * at most one press at a time, and its own abort signal takes away all its listeners at once. The
 * click that follows a carried card is swallowed, so that the card doesn't open.
 */
import type { BoardPage } from '../page.ts';
import type { CardHand } from './card-hand.ts';
import type { Point } from './card-places.ts';
import { type CarriedCard, carryCard } from './carry.ts';

const LONG_PRESS_MS = 350;
/** A finger that moves further before that scrolls the board. */
const TOUCH_SLACK_PX = 8;
const LIFT_PX = 4;

type Press = {
  readonly isTouch: boolean;
  readonly carried: CarriedCard | null;
  end(): void;
};

/** Cards are dragged with a mouse, a pen or a finger. Gives the end of that. */
export function attachCardDrag(area: HTMLElement, page: BoardPage, hand: CardHand): () => void {
  const { ownerDocument: document } = area;
  const window = document.defaultView as Window;
  const { clock } = page.options;
  const attached = new AbortController();
  const { signal } = attached;
  let press: Press | null = null;
  let swallowsClick = false;

  function begin(event: PointerEvent): void {
    swallowsClick = false;
    const hasKey = event.ctrlKey || event.metaKey || event.altKey || event.shiftKey;
    // A second pointer, another button or a held modifier key starts nothing, so a click with Ctrl
    // keeps its usual meaning. The hand must be free as well, since the keyboard may be carrying a
    // card.
    if (press || !hand.isFree || !event.isPrimary || event.button !== 0 || hasKey) return;
    const tile = (event.target as Element).closest<HTMLElement>('.card-item > a');
    const cardId = tile?.parentElement?.dataset.cardId;
    if (tile && cardId && page.shown().mayWrite) press = follow(event, tile, cardId);
  }

  function follow(event: PointerEvent, tile: HTMLElement, cardId: string): Press {
    const { pointerId, target } = event;
    const isTouch = event.pointerType === 'touch';
    const start = pointOf(event);
    const ended = new AbortController();
    const during = { signal: ended.signal };
    let pointer = start;
    let carried: CarriedCard | null = null;

    // Ends only the listening, not the carrying. Whoever calls it decides whether the carried card
    // is then dropped, cancelled or abandoned.
    function end(): void {
      press = null;
      ended.abort();
      tile.classList.remove('is-pressed');
      // The capture is released after the abort. The other way round, `lostpointercapture` would
      // still be heard and would cancel a card that is about to be dropped.
      if (area.hasPointerCapture(pointerId)) area.releasePointerCapture(pointerId);
    }

    function lift(): void {
      tile.classList.remove('is-pressed');
      carried = carryCard({
        area,
        page,
        hand,
        cardId,
        start,
        pointer: () => pointer,
        buzz: (milliseconds) => isTouch && window.navigator.vibrate?.(milliseconds),
        onLost: end,
      });
      if (!carried) {
        end();
        return;
      }
      swallowsClick = true;
      // the tile may be drawn anew meanwhile
      area.setPointerCapture(pointerId);
    }

    function cancel(): void {
      end();
      void carried?.cancel();
    }

    const hear = (type: 'pointermove' | 'pointerup' | 'pointercancel', run: () => void) =>
      window.addEventListener(
        type,
        (heard) => {
          if (heard.pointerId !== pointerId) return;
          // A `pointercancel` need not carry a useful place, so the last known one stays.
          if (type !== 'pointercancel') pointer = pointOf(heard);
          if (carried) heard.preventDefault();
          run();
        },
        during,
      );

    hear('pointermove', () => {
      const distance = Math.hypot(pointer.x - start.x, pointer.y - start.y);
      if (carried) return;
      // A finger that has moved 9 pixels before the lift ends the press, and the browser is free
      // to scroll. A mouse lifts the card at exactly 4 pixels.
      if (isTouch && distance > TOUCH_SLACK_PX) end();
      if (!isTouch && distance >= LIFT_PX) lift();
    });
    hear('pointerup', () => {
      // The press ends first, so that Escape or a hidden page can't cancel a card while it is
      // being dropped.
      end();
      void carried?.drop();
    });
    hear('pointercancel', cancel);
    area.addEventListener('lostpointercapture', (lost) => lost.target === area && cancel(), during);
    document.addEventListener('visibilitychange', cancel, during);
    window.addEventListener(
      'keydown',
      (pressed) => {
        if (pressed.key !== 'Escape') return;
        pressed.preventDefault();
        // Caught on the window in the capture phase, so Escape cancels the drag and doesn't also
        // reach what listens further down.
        pressed.stopPropagation();
        cancel();
      },
      { capture: true, signal: ended.signal },
    );
    if (isTouch) {
      tile.classList.add('is-pressed');
      // `clock.later` gives back what calls the timer off, and the abort runs it. A finger that
      // goes up after 200 ms therefore never lifts the card.
      ended.signal.addEventListener('abort', clock.later(lift, LONG_PRESS_MS));
      // when others move the card, nothing above what was touched hears of the finger any more
      const stay = (moved: Event) => carried && moved.preventDefault();
      target?.addEventListener('touchmove', stay, { passive: false, signal: ended.signal });
    }
    return {
      isTouch,
      end,
      get carried() {
        return carried;
      },
    };
  }

  area.addEventListener('pointerdown', begin, { signal });
  // the click of a release comes before any timer
  const forget = () => clock.later(() => (swallowsClick = false), 0);
  window.addEventListener('pointerup', forget, { signal });
  window.addEventListener('pointercancel', forget, { signal });
  area.addEventListener(
    'click',
    (event) => {
      if (!swallowsClick) return;
      event.preventDefault();
      event.stopPropagation();
    },
    { capture: true, signal },
  );
  area.addEventListener('contextmenu', (event) => press?.isTouch && event.preventDefault(), { signal });
  area.addEventListener('dragstart', (event) => event.preventDefault(), { signal });
  // without this listener, the browser scrolls under a finger without asking the page
  area.addEventListener('touchmove', () => {}, { passive: false, signal });
  return () => {
    // Read before `end`, which sets `press` to null and would leave nothing to abandon.
    const carried = press?.carried;
    press?.end();
    carried?.abandon();
    attached.abort();
  };
}

const pointOf = ({ clientX: x, clientY: y }: PointerEvent): Point => ({ x, y });
