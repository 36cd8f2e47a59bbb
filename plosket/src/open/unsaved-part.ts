import { copyDrafts, draftTitle } from '../board/unsaved-words.ts';
import type { BoardOnScreen, BoardPart } from '../boards/board-on-screen.ts';

/** The unsaved text that was in the fields when another window took the board, or when it ended. */
export function unsavedPart(board: BoardOnScreen): BoardPart {
  const { boards, boardId, here } = board;
  const { drafts, announce } = boards;
  const own = () => drafts.all().filter((draft) => draft.boardId === boardId);

  return {
    notices(view) {
      const isElsewhere = here.board !== null && here.session === null;
      if (!view.ended && !isElsewhere) return [];
      return own().map((draft) => ({
        id: `unsaved ${draft.cardId} ${draft.columnId} ${draft.field}`,
        text: `Not saved when the board ${isElsewhere ? 'moved' : 'ended'}: ${draftTitle(draft, view)}`,
        detail: draft.typed,
        actions: [
          { label: 'Copy unsaved text', run: () => void copyDrafts(own(), view).then(announce) },
          {
            label: 'Discard',
            run() {
              drafts.forget(draft);
              board.redraw();
            },
          },
        ],
      }));
    },
  };
}
