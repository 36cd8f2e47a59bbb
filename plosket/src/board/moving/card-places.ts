import { indexAt } from './drop-target.ts';

/** A point in the window. */
export type Point = { readonly x: number; readonly y: number };

export const columnsIn = (area: ParentNode): readonly HTMLElement[] => [
  ...area.querySelectorAll<HTMLElement>('.column'),
];

export const itemOf = (area: ParentNode, cardId: string): HTMLElement | null =>
  area.querySelector<HTMLElement>(`.card-item[data-card-id="${CSS.escape(cardId)}"]`);

/** Where a card comes to lie that is let go at this height of the window, among the other cards of the column. */
export function indexAtHeight(column: Element, cardId: string, height: number): number {
  const list = column.querySelector('.card-list');
  if (!list) return 0;
  const items = list.children as HTMLCollectionOf<HTMLElement>;
  const held = [...items].findIndex(({ dataset }) => dataset.cardId === cardId);
  // measured as if the card did not lie there: otherwise the others would run away from it, and come back
  const [gap, next] = [items[held], items[held + 1]];
  const room = gap && next ? next.offsetTop - gap.offsetTop : 0;
  const middleOf = (index: number) => {
    const isBelow = held >= 0 && index >= held;
    const { offsetTop, offsetHeight } = items[isBelow ? index + 1 : index] as HTMLElement;
    return offsetTop + offsetHeight / 2 - (isBelow ? room : 0);
  };
  const top = list.getBoundingClientRect().top - list.scrollTop;
  return indexAt(items.length - (held < 0 ? 0 : 1), middleOf, height - top);
}
