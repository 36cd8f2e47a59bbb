/*
 * Tries the clipboard first and falls back to a sheet with a read-only field that holds the link.
 * The sheet belongs to the page through `life`. Success is announced by the host's `announce` if
 * it gives one, otherwise by the page's own `say`.
 */
import { linkWithWords } from '../../../lib/ui/copy-link.ts';
import { openSheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import type { BoardPage } from './page.ts';

/** Copies a card's link, or shows it to be copied by hand where the browser denies access to the clipboard. */
export async function copyCardLink(page: BoardPage, link: string): Promise<void> {
  const { ownerDocument: document } = page.root;
  try {
    // Where the browser offers no `navigator.clipboard`, as outside a secure context, this throws
    // within the `try` and so ends in the sheet just as a refusal does.
    await document.defaultView?.navigator.clipboard.writeText(linkWithWords(link));
  } catch {
    openCardLink(page, document, link);
    return;
  }
  (page.options.announce ?? page.say)('Link copied');
}

function openCardLink(page: BoardPage, document: Document, link: string): void {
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
          value={link}
        />
      </SheetPage>
    ),
  });
  dialog.querySelector('input')?.select();
}
