import { cardSelector } from '../cards/tile.tsx';
import { inColumn } from '../list-actions.ts';
import { focusAfterRemoval } from '../neighbours.ts';
import type { BoardPage } from '../page.ts';
import { showArchiveToast } from './archive-toast.tsx';

/** Takes a card off the board, and offers it back for a while. */
export async function archiveCard(page: BoardPage, id: string): Promise<void> {
  const { records } = page.shown().view;
  const title = records.find((card) => card.id === id)?.title;
  // its place is looked up before it is gone
  const next = focusAfterRemoval(records, id);
  if (!next || !page.shown().mayWrite || !(await page.run({ type: 'archiveRecord', id }))) return;
  page.open(null);
  showArchiveToast(page, id);
  const { columnId, cardId } = next;
  const places = [
    ...(cardId ? [cardSelector(cardId)] : []),
    inColumn(columnId, '.quick-add-form input'),
    '.board-title-button',
  ];
  places.some((selector) => page.focus(selector));
  page.say(`${title} archived. It’s in Archived cards.`);
}
