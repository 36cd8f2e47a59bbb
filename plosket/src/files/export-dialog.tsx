import type { AttachmentController } from '../../../lib/board/files/controller.ts';
import { openAttachment } from '../../../lib/board/files/seal.ts';
import { buildFileBundle } from '../../../lib/board/portable/bundle.ts';
import { parsePortableBoardExport } from '../../../lib/board/portable/format.ts';
import { type ImportedFile, withImportedFiles } from '../../../lib/board/portable/imported-files.ts';
import { writePortableBoardExport } from '../../../lib/board/portable/write.ts';
import type { BoardView } from '../../../lib/board/view.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { saveFile } from '../../../lib/ui/save-file.ts';
import { openSheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import type { PageHolds } from '../boards/page-holds.ts';

const TEXTS = {
  withFiles:
    'These readable files contain private board text, people and history. Anyone holding the file can read it. JSON includes file names only. A file bundle includes available decrypted contents: up to 16 files, 8 MiB each, 20 MiB total, and 256 references. Missing files are listed explicitly.',
  plain:
    'This readable file contains private board text, people and history. Anyone holding the file can read it. It includes the names of files on cards, not the files.',
  changed: 'The board changed during export. Review and try again.',
  notKept: 'The export was not kept.',
} as const;

const LONGEST_PROBLEM = 500;

type Written = { readonly content: object; readonly fileName: string; readonly done: string };

export type ExportNeeds = {
  readonly document: Document;
  readonly clock: Pick<Clock, 'nowMs'>;
  /** Ends when the board goes. */
  readonly life: { readonly signal: AbortSignal };
  /** The board as it is now. Null when it has not been read. */
  view(): BoardView | null;
  /** Reads the files on the cards. Without it, only their names can be exported. */
  readonly files?: AttachmentController | null;
  readonly imported?: readonly ImportedFile[];
  /** Registers that the page may not go while the file is prepared. */
  hold?(read: () => PageHolds): () => void;
  /** Keeps the file. Without it, the page downloads the file. */
  save?(file: Blob, name: string): unknown;
};

/** Saves a board as a file for other programs, with or without the contents of the files on its cards. */
export function openExport(needs: ExportNeeds): void {
  const { document, clock, life, files, imported = [], hold } = needs;

  async function readFile(cardId: string, fileId: string, signal: AbortSignal): Promise<Blob | null> {
    const copy = imported.find((each) => each.cardId === cardId && each.id === fileId);
    if (copy) return openAttachment(copy.envelope, copy.file, signal);
    const card = needs.view()?.records.find(({ id }) => id === cardId);
    return (card && files?.read(card, fileId, signal)) ?? null;
  }

  async function write(withFiles: boolean, signal: AbortSignal): Promise<Written> {
    const view = needs.view();
    if (!view) throw new Error(TEXTS.changed);
    const written = withImportedFiles(writePortableBoardExport(view, clock.nowMs()), imported);
    const source = parsePortableBoardExport(JSON.stringify(written));
    const cards = `${source.cards.length} cards.`;
    if (!withFiles) {
      const done = `Export prepared: ${cards} File contents are not included.`;
      return { content: source, fileName: 'plosket-board.json', done };
    }
    const read = (cardId: string, fileId: string) => readFile(cardId, fileId, signal);
    const bundle = await buildFileBundle(source, read, signal);
    if (needs.view()?.activityKey !== view.activityKey) throw new Error(TEXTS.changed);
    const state = bundle.complete ? 'Complete' : 'Partial';
    const counts = `${bundle.files.length} file contents included; ${bundle.missing.length} missing.`;
    return { content: bundle, fileName: 'plosket-file-bundle.json', done: `${state} file bundle: ${counts} ${cards}` };
  }

  async function save(file: Blob, name: string): Promise<void> {
    if (!needs.save) {
      saveFile(document, file, name);
      return;
    }
    try {
      await needs.save(file, name);
    } catch (error) {
      throw new Error(messageOf(error).slice(0, LONGEST_PROBLEM) || TEXTS.notKept, { cause: error });
    }
  }

  openSheet(document, {
    id: 'board-export',
    label: 'board-export-title',
    life,
    view({ redraw, close, signal, onClose }) {
      let running: AbortController | null = null;
      let status = '';
      if (hold) onClose(hold(() => ({ drafts: running !== null })));

      async function run(withFiles: boolean): Promise<void> {
        if (running) return;
        const stop = new AbortController();
        running = stop;
        status = withFiles ? 'Preparing the file bundle…' : 'Preparing readable JSON…';
        redraw();
        try {
          const { content, fileName, done } = await write(withFiles, AbortSignal.any([signal, stop.signal]));
          await save(new Blob([JSON.stringify(content)], { type: 'application/json' }), fileName);
          status = done;
        } catch (error) {
          status = stop.signal.aborted ? 'Export cancelled.' : messageOf(error);
        }
        running = null;
        redraw();
      }

      return () => (
        <SheetPage
          id="board-export-title"
          title="Export this board"
          close={close}
          buttons={
            <>
              {running && (
                <button type="button" onClick={() => running?.abort()}>
                  Cancel export
                </button>
              )}
              <button type="button" aria-disabled={running !== null} onClick={() => void run(false)}>
                Save readable JSON
              </button>
              {files && (
                <button class="primary" type="button" aria-disabled={running !== null} onClick={() => void run(true)}>
                  Save readable file bundle
                </button>
              )}
            </>
          }
        >
          <p>{files ? TEXTS.withFiles : TEXTS.plain}</p>
          <p role="status">{status}</p>
        </SheetPage>
      );
    },
  });
}
