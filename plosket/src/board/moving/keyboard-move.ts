/*
 * Carries a card with the keyboard. A key press either picks up the focused card or goes to the
 * move under way, which is kept in `move` until it is dropped, cancelled or lost. While it lasts,
 * arrows change the held position, and each change is spoken. Losing the focus cancels the move
 * too, but only after a moment, because a card that changes column gets a new tile.
 */
import { cardSelector } from '../cards/tile.tsx';
import type { BoardPage } from '../page.ts';
import type { CardHand, HeldCard } from './card-hand.ts';
import { columnsIn, indexAtHeight, itemOf } from './card-places.ts';
import { positionWords, stepPosition } from './positions.ts';

const KEYS: ReadonlySet<string> = new Set([
  ' ',
  'Enter',
  'Escape',
  'Tab',
  'ArrowUp',
  'ArrowDown',
  'ArrowLeft',
  'ArrowRight',
]);

type Move = { readonly cardId: string; readonly held: HeldCard; isDropping: boolean };

/** Space picks a card up, arrows carry it, Space drops it. Gives the end of that. */
export function attachKeyboardMoves(area: HTMLElement, page: BoardPage, hand: CardHand): () => void {
  const { ownerDocument: document } = area;
  const attached = new AbortController();
  const { signal } = attached;
  let move: Move | null = null;

  function pickUp(cardId: string): void {
    const held = hand.take(cardId, 'is-lifted', () => {
      move = null;
      page.say(`Move cancelled. ${held?.title} is not on the board any more.`);
    });
    const where = held?.where();
    if (!held || !where) return;
    move = { cardId, held, isDropping: false };
    const place = positionWords(where.columns, where.position);
    page.say(`Picked up ${held.title}. ${place} Arrow keys move it, Space drops it, Escape cancels.`);
  }

  function cancel({ held }: Move): void {
    // The home is read while the card is still held, before `release` gives it up.
    const home = held.where()?.home;
    move = null;
    held.release();
    page.say(`Move cancelled. ${held.title} is back in ${home}.`);
  }

  async function drop(dropped: Move): Promise<void> {
    const { held } = dropped;
    // Set before the wait, so that keys pressed meanwhile do nothing and a lost focus no longer
    // cancels.
    dropped.isDropping = true;
    try {
      const { columns, position } = await held.drop();
      page.say(`${held.title} moved to ${positionWords(columns, position)}`);
    } catch (error) {
      console.warn('boards: a card was not moved:', error);
      page.say(`Could not move ${held.title}. Your saved position has been kept.`);
    }
    // The card may have been lost during the wait and another picked up. Only this move may be
    // cleared, or the newer one would be forgotten.
    if (move === dropped) move = null;
    held.release();
  }

  function carry({ cardId, held }: Move, key: string): void {
    const where = held.where();
    const item = itemOf(area, cardId);
    if (!where || !item) return;
    const { columns, position } = where;
    let next = stepPosition(columns, position, key);
    const column = columnsIn(area)[next.column];
    if (column && next.column !== position.column) {
      const { top, height } = item.getBoundingClientRect();
      // In another column the card keeps its height on the screen rather than its index. A tile
      // with its top at 100 and a height of 60 is placed by its middle, at 130.
      next = { column: next.column, index: indexAtHeight(column, cardId, top + height / 2) };
    }
    held.hold(next);
    // Looked up again, because after `hold` the card may be another element in another column.
    itemOf(area, cardId)?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    page.say(positionWords(columns, next));
  }

  function press(event: KeyboardEvent): void {
    const { key, target, isComposing, altKey, ctrlKey, metaKey } = event;
    if (isComposing || altKey || ctrlKey || metaKey) return;
    const cardId = (target as Element).closest<HTMLElement>('.card-item:has(> a:focus)')?.dataset.cardId;
    const isPickUp = !move && key === ' ' && cardId !== undefined && hand.isFree && page.shown().mayWrite;
    // Other keys pass untouched. During a move the listed keys are all kept from the page, even
    // those that do nothing while it is being dropped.
    if (!isPickUp && !(move && KEYS.has(key))) return;
    event.preventDefault();
    event.stopPropagation();
    if (!move) pickUp(cardId as string);
    else if (move.isDropping) return;
    else if (key === 'Escape' || key === 'Tab') cancel(move);
    else if (key === ' ' || key === 'Enter') void drop(move);
    else carry(move, key);
  }

  /** Brings the focus back to the card. In another column its tile is a new element, which gets the focus once it is drawn. */
  function lookForFocus(): void {
    // The focus may rest on a new tile of the same card, so the selector is compared and not the
    // element.
    if (move && !move.isDropping && !document.activeElement?.matches(cardSelector(move.cardId))) cancel(move);
  }

  area.addEventListener('keydown', press, { capture: true, signal });
  // During `focusout` the new focus isn't set yet, so the look waits for a timer.
  area.addEventListener('focusout', () => void (move && page.options.clock.later(lookForFocus, 0)), { signal });
  return () => attached.abort();
}
