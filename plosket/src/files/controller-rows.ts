import type { AttachmentController } from '../../../lib/board/files/controller.ts';
import type { AttachmentRow } from '../../../lib/board/files/file-row.ts';
import type { CardSnapshot } from '../../../lib/board/view.ts';
import { FILE_ACTIONS, type FileAction, fileRowActions, fileRowText, sendToLabel } from '../board/files/row-words.ts';
import type { BoardFiles, CardFile } from '../board/options.ts';

export type FileDeeds = {
  add(cardId: string, files: readonly File[]): void;
  /** Carries out the person's choice for a file. */
  run(action: FileAction, card: CardSnapshot, file: AttachmentRow): void;
  /** The origin of a server that the board may use as well, when it has none or its own have refused the file. Null where none is offered. */
  nextServer(file: AttachmentRow): string | null;
  /** The person has pressed its name. */
  sendTo(origin: string, card: CardSnapshot, file: AttachmentRow): void;
};

const FAILED: ReadonlySet<string> = new Set(['failed', 'gone', 'unanswered', 'unreadable', 'no-servers']);

/** The files of a board as its cards draw them. */
export const showFiles = (
  { rows, onChange }: Pick<AttachmentController, 'rows' | 'onChange'>,
  { add, run, nextServer, sendTo }: FileDeeds,
): BoardFiles => ({
  onChange,
  add,
  rows: (card) =>
    rows(card).map((file): CardFile => {
      const { id, name, type, size, isOnCard, state } = file;
      const progress = progressOf(file);
      const next = nextServer(file);
      return {
        id,
        name,
        type,
        size,
        text: fileRowText(size, state),
        hasFailed: FAILED.has(state.kind),
        ...(progress && { progress }),
        actions: [
          ...(next ? [{ label: sendToLabel(next), run: () => sendTo(next, card, file) }] : []),
          ...fileRowActions(type, isOnCard, state).map((action) => ({
            label: FILE_ACTIONS[action],
            run: () => run(action, card, file),
          })),
        ],
      };
    }),
});

function progressOf({ state }: AttachmentRow): CardFile['progress'] {
  if (state.kind === 'uploading') return { done: state.sent, total: state.total };
  return state.kind === 'downloading' ? { done: state.received, total: state.total } : undefined;
}
