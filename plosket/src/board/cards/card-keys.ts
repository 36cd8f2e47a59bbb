import { isTextEntry } from '../../appearance/shortcuts.ts';
import { openMoveCardDialog } from '../moving/move-dialog.tsx';
import type { BoardPage } from '../page.ts';

const TILE = '.card-item > a';
const NEW_CARD = '.quick-add-form input';

const tilesIn = (area: Element) => [...area.querySelectorAll<HTMLElement>(TILE)];

/** Tab leads to one card of the board: to the last one that had the focus, or else to the first. */
export function keepTabStop(area: HTMLElement): void {
  if (area.querySelector(`${TILE}[tabindex="0"]`)) return;
  const first = area.querySelector<HTMLElement>(TILE);
  if (first) first.tabIndex = 0;
}

export function moveTabStop({ target, relatedTarget, currentTarget }: FocusEvent): void {
  const [area, element] = [currentTarget as HTMLElement, target as HTMLElement];
  if (element.matches('.card-list')) {
    const isFromInside = relatedTarget !== null && element.contains(relatedTarget as Node);
    if (!isFromInside && element.matches(':focus-visible')) element.querySelector<HTMLElement>(TILE)?.focus();
    return;
  }
  if (!element.matches(TILE)) return;
  for (const other of area.querySelectorAll<HTMLElement>(`${TILE}[tabindex="0"]`)) other.tabIndex = -1;
  element.tabIndex = 0;
}

type Finding = (tile: HTMLElement, column: Element) => HTMLElement | null | undefined;

const besideInColumn =
  (step: 1 | -1): Finding =>
  (tile, column) => {
    const tiles = tilesIn(column);
    return tiles[tiles.indexOf(tile) + step];
  };

const middleOf = (element: Element) => {
  const { top, height } = element.getBoundingClientRect();
  return top + height / 2;
};

/** The card at the same height in the nearest column that has any. */
const inNextColumn =
  (step: 1 | -1): Finding =>
  (tile, column) => {
    const beside = (at: Element) => (step > 0 ? at.nextElementSibling : at.previousElementSibling);
    for (let at = beside(column); at; at = beside(at)) {
      const tiles = tilesIn(at);
      const distances = tiles.map((each) => Math.abs(middleOf(each) - middleOf(tile)));
      const found = tiles[distances.indexOf(Math.min(...distances))] ?? at.querySelector<HTMLElement>(NEW_CARD);
      if (found) return found;
    }
    return null;
  };

const firstCard: Finding = (_, column) => tilesIn(column)[0];
const lastCard: Finding = (_, column) => tilesIn(column).at(-1);
const newCard: Finding = (_, column) => column.querySelector<HTMLElement>(NEW_CARD);

const KEYS: ReadonlyMap<string, Finding> = new Map([
  ['arrowdown', besideInColumn(1)],
  ['j', besideInColumn(1)],
  ['arrowup', besideInColumn(-1)],
  ['k', besideInColumn(-1)],
  ['arrowright', inNextColumn(1)],
  ['l', inNextColumn(1)],
  ['arrowleft', inNextColumn(-1)],
  ['h', inNextColumn(-1)],
  ['home', firstCard],
  ['end', lastCard],
  ['n', newCard],
]);

/** Single keys on a card's tile. */
export function handleCardKeys(event: KeyboardEvent, page: BoardPage): void {
  const { target, isComposing, ctrlKey, metaKey, altKey, defaultPrevented } = event;
  const tile = target as HTMLElement;
  const column = tile.closest('.column');
  if (defaultPrevented || isComposing || ctrlKey || metaKey || altKey || isTextEntry(tile)) return;
  if (!column || !tile.matches(TILE)) return;
  const key = event.key.toLowerCase();
  const cardId = tile.parentElement?.dataset.cardId;
  if (key === 'enter' && cardId) {
    event.preventDefault();
    page.open(cardId);
    return;
  }
  if (key === 'm' && cardId) {
    event.preventDefault();
    openMoveCardDialog(page, cardId);
    return;
  }
  const next = KEYS.get(key)?.(tile, column);
  if (!next) return;
  event.preventDefault();
  next.focus({ preventScroll: true });
  (next.closest('.card-item') ?? next).scrollIntoView({ block: 'nearest', inline: 'nearest' });
}
