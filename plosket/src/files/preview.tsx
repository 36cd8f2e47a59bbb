import { openSheet, type Sheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import type { BoardOnScreen } from '../boards/board-on-screen.ts';

/** Shows a picture from a card, of a type that the page draws by itself. */
export function showFilePreview(board: BoardOnScreen, picture: Blob, name: string): Sheet {
  const address = URL.createObjectURL(picture);
  const sheet = openSheet(board.boards.document, {
    id: 'file-preview',
    label: 'file-preview-heading',
    life: board,
    view: ({ close }) => (
      <SheetPage id="file-preview-heading" title={name} close={close}>
        <img src={address} alt={name} decoding="async" />
      </SheetPage>
    ),
  });
  sheet.onClose(() => URL.revokeObjectURL(address));
  return sheet;
}
