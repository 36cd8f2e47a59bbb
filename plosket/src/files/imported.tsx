import { openAttachment } from '../../../lib/board/files/seal.ts';
import {
  type ImportedFile,
  readImportedFiles,
  removeImportedFile,
} from '../../../lib/board/portable/imported-files.ts';
import type { CardSnapshot } from '../../../lib/board/view.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { saveFile } from '../../../lib/ui/save-file.ts';
import { FileRow } from '../board/files/row.tsx';
import { formatFileSize } from '../board/files/row-words.ts';
import type { BoardAction, BoardFiles } from '../board/options.ts';
import type { BoardOnScreen } from '../boards/board-on-screen.ts';
import type { CardFiles } from './card-files.ts';

export type ImportedFiles = {
  readonly all: readonly ImportedFile[];
  /** The files of a card that came with the import, and are not on it as files of the board. */
  readonly section: NonNullable<BoardFiles['more']>;
};

/** Files that came with an imported board. Only this device has them, until the person shares them from their card. */
export function createImportedFiles(board: BoardOnScreen, files: CardFiles): ImportedFiles {
  const { boardId, boards } = board;
  const { database, document, person } = boards;
  let all: readonly ImportedFile[] = [];
  let isBusy = false;

  async function load(): Promise<void> {
    all = await readImportedFiles(database, { person: person.pubkey, boardId });
    if (board.current()) board.redraw();
  }

  /** Runs one action at a time. */
  async function act(deed: () => Promise<void>): Promise<void> {
    if (isBusy) return;
    isBusy = true;
    try {
      await deed();
      await load();
    } catch (error) {
      if (!board.current()) return;
      console.warn('boards: an imported file:', error);
      boards.announce(messageOf(error));
    } finally {
      isBusy = false;
    }
  }

  async function download({ file, envelope }: ImportedFile): Promise<void> {
    saveFile(document, await openAttachment(envelope, file, board.signal), file.name);
  }

  async function share({ id, cardId, file, envelope }: ImportedFile): Promise<void> {
    if (!files.controller || !(await files.mayAdd(cardId))) return;
    await files.controller.share({ id, cardId, file, envelope });
    files.say('File transfer queued through this board’s current file servers.');
  }

  async function remove(copy: ImportedFile): Promise<void> {
    await removeImportedFile(database, copy);
    files.say('Local imported copy removed. Shared files and pending transfers are unchanged.');
  }

  function actionsFor(copy: ImportedFile, mayWrite: boolean): readonly BoardAction[] {
    const doing = (deed: (copy: ImportedFile) => Promise<void>) => () => void act(() => deed(copy));
    const downloading = { label: 'Download imported copy', run: doing(download) };
    if (!mayWrite) return [downloading];
    const name = `Share this file with the board: ${copy.file.name}`;
    return [
      { label: 'Share', name, run: doing(share) },
      downloading,
      { label: 'Remove local imported copy', run: doing(remove) },
    ];
  }

  function section(card: CardSnapshot, mayWrite: boolean) {
    const shared = new Set(files.rows(card).map(({ id }) => id));
    const copies = all.filter(({ id, cardId }) => cardId === card.id && !shared.has(id));
    if (copies.length === 0) return null;
    return (
      <section class="card-part" aria-labelledby="imported-files">
        <h3 id="imported-files">Imported files on this device</h3>
        <p class="hint">
          These private copies are kept locally with fresh encryption keys. Sharing this board alone does not share
          these bytes.
        </p>
        <ul class="card-files">
          {copies.map((copy) => {
            const { id, file } = copy;
            const { name, type, size } = file;
            const actions = actionsFor(copy, mayWrite);
            return <FileRow key={id} file={{ id, name, type, size, text: formatFileSize(size), actions }} mayWrite />;
          })}
        </ul>
      </section>
    );
  }

  void load().catch((error) => board.current() && console.warn('boards: imported files cannot be read:', error));
  return {
    get all() {
      return all;
    },
    section,
  };
}
