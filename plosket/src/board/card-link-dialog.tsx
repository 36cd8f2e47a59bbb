import { openSheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import { boardAddress } from './address.ts';
import type { BoardPage } from './page.ts';

const cardLink = ({ location: { origin, pathname } }: Document, boardId: string, cardId: string): string =>
  origin + pathname + boardAddress(boardId, cardId);

/** Copies a card's link, for boards whose cards have links. */
export async function copyCardLink(document: Document, boardId: string, cardId: string): Promise<'copied' | 'failed'> {
  const { navigator } = document.defaultView as Window;
  try {
    await navigator.clipboard.writeText(cardLink(document, boardId, cardId));
    return 'copied';
  } catch {
    // the page then shows it, to be copied by hand
    return 'failed';
  }
}

/** Shows a card's link, for a person who has to copy it by hand. */
export function openCardLink(page: BoardPage, cardId: string): void {
  const { ownerDocument: document } = page.root;
  const { dialog } = openSheet(document, {
    id: 'cardLink',
    label: 'cardLinkTitle',
    focus: 'input',
    life: page,
    view: ({ close }) => (
      <SheetPage id="cardLinkTitle" title="Card link" close={() => close()}>
        <p id="card-link-why">Couldn’t copy. The link is selected; copy it yourself.</p>
        <input
          aria-label="Card link"
          aria-describedby="card-link-why"
          readOnly
          autocomplete="off"
          spellcheck={false}
          value={cardLink(document, page.board.boardId, cardId)}
        />
      </SheetPage>
    ),
  });
  dialog.querySelector('input')?.select();
}
