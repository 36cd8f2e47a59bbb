/*
 * Carries one card under the pointer from the lift until it is dropped, cancelled, abandoned or
 * lost. Each animation frame reads the pointer, finds the column and index beneath it, moves the
 * ghost, scrolls the board and passes the position to the hand's `hold`. Every way out runs `stop`
 * first, which ends that loop. A drop or a cancel then flies the ghost to the card's place before
 * it calls `release`.
 */
import { cardSelector } from '../cards/tile.tsx';
import type { BoardPage } from '../page.ts';
import type { CardHand } from './card-hand.ts';
import { columnsIn, indexAtHeight, itemOf, type Point } from './card-places.ts';
import { createDragScrolling } from './drag-scrolling.ts';
import { createGhost } from './ghost.ts';
import type { Position } from './positions.ts';

const DROP_MS = 180;
const RETURN_MS = 200;
const LIFT_BUZZ_MS = 8;
const SMALL_BUZZ_MS = 4;

/** A card that hangs from the pointer. Each of these ends that. */
export type CarriedCard = {
  drop(): Promise<void>;
  cancel(): Promise<void>;
  /** Without a word, because the board goes off the screen. */
  abandon(): void;
};

type CarryNeeds = {
  readonly area: HTMLElement;
  readonly page: BoardPage;
  readonly hand: CardHand;
  readonly cardId: string;
  /** Where the card was taken. */
  readonly start: Point;
  pointer(): Point;
  buzz(milliseconds: number): void;
  /** The card has gone from the board. */
  onLost(): void;
};

export function carryCard({ area, page, hand, cardId, start, pointer, buzz, onLost }: CarryNeeds): CarriedCard | null {
  const { ownerDocument: document } = area;
  const window = document.defaultView as Window;
  const tile = itemOf(area, cardId)?.querySelector<HTMLElement>('a');
  if (!tile) return null;
  const scrolling = createDragScrolling(area, () => buzz(SMALL_BUZZ_MS));
  const ghost = createGhost(page.options.clock, tile, start);
  // The callback reads `title` and `frame`, which are declared further down, so it may run only
  // once `carryCard` has passed those lines.
  const held = hand.take(cardId, 'is-gap', () => {
    stop();
    ghost.remove();
    page.say(`Move cancelled. ${title} is not on the board any more.`);
    onLost();
  });
  // The ghost is already in the page when the hand refuses the card, so it has to be taken out
  // here.
  if (!held) {
    ghost.remove();
    return null;
  }
  const { title, hold, land, release } = held;
  area.classList.add('is-dragging');
  page.say(`Picked up ${title}.`);
  buzz(LIFT_BUZZ_MS);
  let frame = window.requestAnimationFrame(step);

  function step(now: number): void {
    // Asked for before the work below, so that a `stop` during this step cancels the next frame
    // too. Asked for last, it would start the loop again.
    frame = window.requestAnimationFrame(step);
    const at = pointer();
    const below = document.elementFromPoint(at.x, at.y);
    const target = findTarget(below);
    ghost.follow(at, now);
    scrolling.step({ at, below, column: target?.column ?? null, now });
    hold(target?.position ?? null);
  }

  /** Where the card would fall now. */
  function findTarget(below: Element | null): { readonly column: HTMLElement; readonly position: Position } | null {
    const column = below?.closest<HTMLElement>('.column');
    const place = column ? columnsIn(area).indexOf(column) : -1;
    if (!column || place < 0) return null;
    return { column, position: { column: place, index: indexAtHeight(column, cardId, pointer().y) } };
  }

  function stop(): void {
    window.cancelAnimationFrame(frame);
    scrolling.end();
    area.classList.remove('is-dragging');
  }

  async function flyBack(): Promise<void> {
    // The hold is cleared before the item is measured, so the ghost flies to where the card stands
    // without a target.
    hold(null);
    await ghost.flyTo(itemOf(area, cardId), RETURN_MS);
    release();
  }

  async function cancel(): Promise<void> {
    stop();
    page.say(`Move cancelled. ${title} is back in its original position.`);
    await flyBack();
  }

  return {
    cancel,
    async drop() {
      const { x, y } = pointer();
      // The pointer may have moved since the last frame, so the target is worked out again instead
      // of reusing what that frame held.
      const target = findTarget(document.elementFromPoint(x, y));
      buzz(SMALL_BUZZ_MS);
      if (!target) return cancel();
      stop();
      hold(target.position);
      document.querySelector<HTMLElement>(cardSelector(cardId))?.focus({ preventScroll: true });
      // The flight starts before the board has answered, so a slow answer doesn't leave the ghost
      // hanging.
      const landed = ghost.flyTo(itemOf(area, cardId), DROP_MS).then(land);
      try {
        const { columns, position } = await held.drop();
        page.say(`${title} moved to ${columns[position.column]?.name}, position ${position.index + 1}.`);
      } catch (error) {
        console.warn('boards: a card was not moved:', error);
        page.say(`Could not move ${title}. Your saved position has been kept.`);
        // The first flight may still be under way here. The ghost lets only its newest flight
        // remove it, so it stays visible on the way back.
        return flyBack();
      }
      await landed;
      release();
    },
    abandon() {
      stop();
      ghost.remove();
    },
  };
}
