/*
 * Opens a sheet in which somebody picks a board file, sees what it holds and starts the import.
 * Choosing a file reads it into a converted board, which the preview shows and which enables the
 * Import button. The person can tick which assignees of the file are themselves, and those ids go
 * along with the source when the import starts. Imports that were interrupted are listed below and
 * can be discarded. The work of importing is left to the caller, after the sheet has closed.
 */
import type { ImportChoice, ImportRequest } from '../../../lib/board/portable/import-request.ts';
import type { ConvertedBoard } from '../../../lib/board/portable/trello.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { openSheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import { UNTITLED } from '../boards/own-boards.ts';
import { readBoardFile } from './board-file.ts';

/**
 * The functions are taken out of this object before use, so they must work without it as their
 * receiver.
 */
export type ImportSheetNeeds = {
  readonly life: { readonly signal: AbortSignal };
  /** Those that were interrupted. The same file goes on with them. */
  readPending(): Promise<readonly ImportRequest[]>;
  /**
   * May reject: the sheet then shows the message and keeps its list as it was.
   */
  discard(request: ImportRequest): Promise<void>;
  /** The sheet is closed by then. */
  start(choice: ImportChoice): void;
};

/** Lets somebody choose the file of a board, and shows what comes along. */
export async function openImport(document: Document, needs: ImportSheetNeeds): Promise<void> {
  const { life, readPending, discard, start } = needs;
  // Read before the sheet opens, so that its first drawing already lists them. If this fails, no
  // sheet appears and the caller gets the error.
  let pending = await readPending();
  openSheet(document, {
    id: 'board-import',
    label: 'board-import-title',
    life,
    view({ redraw, close }) {
      // These variables are the state of the sheet. Changing them shows nothing by itself; redraw
      // has to follow.
      let chosen: File | undefined;
      let board: ConvertedBoard | null = null;
      let problem = '';
      // Ids of the file's members that the person has ticked. The preview changes this set
      // directly and without a redraw, as the checkboxes hold their own state.
      const mine = new Set<string>();

      async function choose(file: File | undefined): Promise<void> {
        // The old board goes before the new file is read, so Import is disabled meanwhile and
        // cannot start the wrong one.
        [chosen, board, problem] = [file, null, ''];
        // The ticked ids belong to the previous file and mean nothing in the next.
        mine.clear();
        redraw();
        if (!file) return;
        // A failure is turned into its message, so a string here means a problem and an object
        // means a board.
        const read = await readBoardFile(file).catch((error) => messageOf(error));
        // another one may have been chosen meanwhile
        if (chosen !== file) return;
        // Example: file A is chosen, then B, and A is read last. A no longer equals the chosen
        // file, so its result was dropped above and only B's gets here.
        if (typeof read === 'string') problem = read;
        else board = read;
        redraw();
      }

      async function drop(request: ImportRequest): Promise<void> {
        problem = '';
        try {
          await discard(request);
          // Read anew rather than filtered, so the list shows what is stored now. It is skipped
          // when discarding fails.
          pending = await readPending();
        } catch (error) {
          problem = messageOf(error);
        }
        redraw();
      }

      function run(): void {
        if (!board) return;
        // Closes first, because the caller counts on the sheet being gone when it starts.
        close();
        start({ source: board.source, assignedToMe: [...mine] });
      }

      return () => (
        <SheetPage
          id="board-import-title"
          title="Import a board"
          close={close}
          buttons={
            <button class="primary" type="button" disabled={!board} onClick={run}>
              Import
            </button>
          }
        >
          <label class="field">
            <span class="label">A board that was exported here, or from Trello as JSON</span>
            <input
              type="file"
              accept=".json,application/json"
              onChange={({ currentTarget }) => void choose(currentTarget.files?.[0])}
            />
          </label>
          {problem && (
            <p class="error" role="alert">
              {problem}
            </p>
          )}
          {board && <Preview board={board} mine={mine} />}
          {pending.length > 0 && (
            <section aria-labelledby="pending-imports">
              <h3 id="pending-imports">Not finished</h3>
              <p class="hint">Choose the same file again to go on.</p>
              <ul class="rows">
                {pending.map((request) => (
                  <li key={request.id} class="row">
                    <span class="row-title" dir="auto">
                      {request.source.board.name || UNTITLED}
                    </span>
                    <button class="row-end" type="button" onClick={() => void drop(request)}>
                      Discard
                    </button>
                  </li>
                ))}
              </ul>
            </section>
          )}
        </SheetPage>
      );
    },
  });
}

/**
 * The set is shared with the sheet, which reads it when the import runs.
 */
type PreviewProps = { readonly board: ConvertedBoard; readonly mine: Set<string> };

function Preview({ board: { source, warnings }, mine }: PreviewProps) {
  const { board, columns, cards, members } = source;
  // Each assignee once, however many cards they have: cards given to a, to a and b, and to nobody
  // leave a and b. Members without a card are not offered, as ticking them would change nothing on
  // a card.
  const assignees = new Set(cards.flatMap((card) => card.assignees));
  // Falls back to the first 12 characters of the id and an ellipsis when the member is not in the
  // file or has an empty name.
  const nameOf = (id: string) => members.find((member) => member.id === id)?.name || `${id.slice(0, 12)}…`;
  return (
    <section class="part" aria-labelledby="import-name">
      <h3 id="import-name" dir="auto">
        {board.name || UNTITLED}
      </h3>
      <p role="status">
        Lists: {columns.length}, cards: {cards.length}. Nobody else sees the new board before you share it.
      </p>
      {warnings.length > 0 && (
        <ul class="hint board-warnings">
          {warnings.map((warning) => (
            <li key={warning}>{warning}</li>
          ))}
        </ul>
      )}
      {assignees.size > 0 && (
        <fieldset>
          <legend>Cards are given to nobody, unless one of these is you:</legend>
          {[...assignees].map((id) => (
            <label key={id} class="check">
              <input
                type="checkbox"
                onChange={({ currentTarget }) => void (currentTarget.checked ? mine.add(id) : mine.delete(id))}
              />
              {nameOf(id)}
            </label>
          ))}
        </fieldset>
      )}
    </section>
  );
}
