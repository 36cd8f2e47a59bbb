import { openSheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import { boardAddress } from './address.ts';
import type { BoardPage } from './page.ts';

/** For whoever must copy it by hand. */
export function openCardLink(page: BoardPage, cardId: string): void {
  const { ownerDocument: document } = page.root;
  const { origin, pathname } = document.location;
  const { dialog } = openSheet(document, {
    id: 'cardLink',
    label: 'cardLinkTitle',
    focus: 'input',
    life: page,
    view: ({ close }) => (
      <SheetPage id="cardLinkTitle" title="Card link" close={() => close()}>
        <p id="card-link-why">Couldn't copy. The link is selected; copy it yourself.</p>
        <input
          aria-label="Card link"
          aria-describedby="card-link-why"
          readOnly
          spellcheck={false}
          value={origin + pathname + boardAddress(page.board.boardId, cardId)}
        />
      </SheetPage>
    ),
  });
  dialog.querySelector('input')?.select();
}
