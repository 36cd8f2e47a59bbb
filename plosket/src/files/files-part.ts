import type { BoardOnScreen, BoardPart } from '../boards/board-on-screen.ts';
import { createCardFiles } from './card-files.ts';
import { createImportedFiles } from './imported.tsx';

/** The files on a board's cards, and the export of the board with them. */
export function filesPart(board: BoardOnScreen): BoardPart {
  const files = createCardFiles(board);
  const imported = createImportedFiles(board, files);
  const { rows, add, mayAdd, note, onChange } = files;
  return {
    files: { rows, add, mayAdd, note, onChange, more: imported.section },
    more: () => [
      {
        label: 'Export board',
        async run() {
          const { openExport } = await import('./export-dialog.tsx');
          const { document, clock, hold } = board.boards;
          openExport({
            document,
            clock,
            hold,
            life: board,
            view: () => board.view,
            files: files.controller,
            imported: imported.all,
          });
        },
      },
    ],
  };
}
