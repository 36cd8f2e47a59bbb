/*
 * Lets cards glide from where they stood before a drawing to where they stand after it. The caller
 * runs watch first, draws, then runs the function it got back, which measures again and animates
 * the difference. Between drawings, the last columns and the running animations are kept. Only
 * cards in sight are measured.
 */
import { indexAt } from './drop-target.ts';
import type { MoveColumn } from './positions.ts';

const SLIDE_MS = 180;

export const isCalm = ({ ownerDocument }: Element): boolean =>
  ownerDocument.defaultView?.matchMedia('(prefers-reduced-motion: reduce)').matches === true;

/** Lets cards slide to their new places, also when another member has moved them. */
export type CardSlides = {
  /** Runs before a drawing, and gives what runs after it. */
  watch(area: HTMLElement | null, columns: readonly MoveColumn[]): () => void;
};

export function createCardSlides(): CardSlides {
  let before: readonly MoveColumn[] = [];
  let running: Animation[] = [];
  return {
    watch(area, columns) {
      // The first drawing has nothing to compare with, so nothing slides then.
      const isMoved = before.length > 0 && !isSameOrder(before, columns);
      before = columns;
      if (!area || !isMoved || isCalm(area)) return () => {};
      // Measured while earlier slides still run, so a card that is moved again starts from where
      // it is seen.
      const places = new Map(itemsInSight(area).map((item) => [item.dataset.cardId, item.getBoundingClientRect()]));
      return () => {
        // cards that still slide would be measured on their way
        for (const animation of running) animation.cancel();
        running = slideCards(area, places);
      };
    },
  };
}

const isSameOrder = (before: readonly MoveColumn[], now: readonly MoveColumn[]) =>
  before.length === now.length &&
  now.every(({ id, cards }, column) => {
    const known = before[column];
    if (known?.id !== id || known.cards.length !== cards.length) return false;
    // The same array needs no comparison card by card.
    return known.cards === cards || cards.every((card, index) => card.id === known.cards[index]?.id);
  });

function slideCards(area: HTMLElement, places: ReadonlyMap<string | undefined, DOMRect>): Animation[] {
  const moves = itemsInSight(area).flatMap((item) => {
    const place = places.get(item.dataset.cardId);
    // A card that was out of sight before has no place to come from, and simply appears.
    if (!place || item.matches('.is-gap, .is-lifted')) return [];
    const { left, top } = item.getBoundingClientRect();
    // Old place minus new: a card that went from top 200 to 120 gets y 80, starts 80 pixels lower
    // and slides to 0.
    const [x, y] = [place.left - left, place.top - top];
    return Math.abs(x) < 1 && Math.abs(y) < 1 ? [] : [{ item, x, y }];
  });
  const lists = new Set(moves.map(({ item }) => item.parentElement as HTMLElement));
  // a list that need not scroll would cut off cards that come from outside
  const open = [...lists].filter(({ scrollHeight, clientHeight }) => scrollHeight <= clientHeight);
  // The lists' animations are returned too, so that the next slide cancels both kinds.
  return [
    ...open.map((list) => list.animate({ overflow: ['visible', 'visible'] }, SLIDE_MS)),
    ...moves.map(({ item, x, y }) =>
      item.animate({ translate: [`${x}px ${y}px`, '0 0'] }, { duration: SLIDE_MS, easing: 'ease-out' }),
    ),
  ];
}

/** A board can have thousands of cards, and a window shows some forty. */
function itemsInSight(area: HTMLElement): HTMLElement[] {
  const { left, right } = area.getBoundingClientRect();
  return [...area.querySelectorAll<HTMLElement>('.card-list')].flatMap((list) => {
    const place = list.getBoundingClientRect();
    if (place.right < left || place.left > right) return [];
    const items = list.children as HTMLCollectionOf<HTMLElement>;
    const { scrollTop, clientHeight } = list;
    // Counts the items that end at or above the scrolled edge: with bottoms at 50, 100 and 150 and
    // a scrollTop of 120, the first in sight is item 2. This needs offsetTop to count from the
    // list itself, so the list must be positioned.
    const first = indexAt(items.length, (index) => bottomOf(items[index]), scrollTop);
    const found: HTMLElement[] = [];
    for (let at = items[first]; at && at.offsetTop < scrollTop + clientHeight; at = items[first + found.length]) {
      found.push(at);
    }
    return found;
  });
}

const bottomOf = (item: HTMLElement | undefined) => (item ? item.offsetTop + item.offsetHeight : 0);
