import { openSheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import { startOf } from '../../words/start-of.ts';
import { boardAddress } from '../address.ts';
import { archivedCards } from '../neighbours.ts';
import type { BoardPage } from '../page.ts';

/** Cards that are off the board. Each can still be opened. */
export function openArchivedCards(page: BoardPage): void {
  const sheet = openSheet(page.root.ownerDocument, {
    id: 'archivedCards',
    label: 'archivedCardsTitle',
    focus: '.sheet-head button',
    life: page,
    view: ({ close }) => {
      const { view } = page.shown();
      const rows = archivedCards(view);
      return (
        <SheetPage id="archivedCardsTitle" title="Archived cards" close={() => close()}>
          {rows.length === 0 ? (
            <p>Nothing archived on this board.</p>
          ) : (
            <ul class="archived-cards">
              {rows.map(({ id, title, column }) => (
                <li key={id}>
                  <a
                    class="row"
                    href={boardAddress(view.boardId, id)}
                    onClick={(event) => {
                      event.preventDefault();
                      close({ returnFocus: false });
                      page.open(id);
                    }}
                  >
                    <span class="row-title" dir="auto">
                      {startOf(title)}
                    </span>
                    <span class="row-line" dir="auto">
                      {column === null ? 'From a deleted column' : `From ${column}`}
                    </span>
                  </a>
                </li>
              ))}
            </ul>
          )}
        </SheetPage>
      );
    },
  });
  sheet.dialog.classList.add('archived');
}
