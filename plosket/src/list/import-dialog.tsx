/*
 * Opens a sheet in which a person picks an exported board, sees what it contains and turns it into
 * a board here. Choosing a file ends in either a board or a problem, and a board brings up the
 * preview. Ticks in the preview go straight into a set that the import copies when its button is
 * pressed. This state sits in plain variables of the sheet's view, so a change shows only after a
 * redraw. Unfinished imports are listed below and can be discarded one by one.
 */
import {
  discardPendingImport,
  type ImportRequest,
  readPendingImports,
} from '../../../lib/board/portable/import-request.ts';
import { UNTITLED } from '../../../lib/board/store/boards-here.ts';
import { runAttempt } from '../../../lib/flow/attempt.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { openSheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import { boardAddress } from '../board/address.ts';
import { type ReadBoard, readBoardFile } from '../boards/board-file.ts';
import type { PersonBoards } from '../boards/person-boards.ts';

/** Lets the person choose the file of a board, shows what comes along, and makes the board. */
export async function openImport(boards: PersonBoards): Promise<void> {
  const { document, database, device, person, ways } = boards;
  const readPending = () => readPendingImports(database, { person: person.pubkey, device });
  // Read before the sheet opens, so that the first drawing already lists what is unfinished.
  let pending = await readPending();
  openSheet(document, {
    id: 'board-import',
    label: 'board-import-title',
    life: boards,
    view({ redraw, close, stayOpenFor, current, onClose }) {
      let isImporting = false;
      // The hold takes a function, so it gives the value of isImporting at the time it is asked.
      // What it returns goes to onClose, which ties the hold to the life of the sheet.
      onClose(boards.hold(() => ({ signingIn: isImporting })));
      let chosen: File | undefined;
      let board: ReadBoard | null = null;
      let problem = '';
      // Ids of the members ticked as being this person. Preview changes the set in place, without
      // a redraw.
      const mine = new Set<string>();

      async function choose(file: File | undefined): Promise<void> {
        // With board at null the redraw takes the old preview away, and its checkboxes with it.
        // They keep their own ticks, so the next preview starts unticked, in step with the emptied
        // set.
        [chosen, board, problem] = [file, null, ''];
        mine.clear();
        redraw();
        if (!file) return;
        // A failure becomes its message, so the type of the result tells the two cases apart: a
        // string is a problem, an object is a board.
        const read = await readBoardFile(file).catch((error) => messageOf(error));
        // another file may have been chosen meanwhile
        if (chosen !== file) return;
        if (typeof read === 'string') problem = read;
        else board = read;
        redraw();
      }

      async function drop(request: ImportRequest): Promise<void> {
        problem = '';
        try {
          await runAttempt(person, (attempt) => discardPendingImport(attempt, request, boards));
          // Reached only when the discard went through. If it throws, the old list stays and the
          // row can be pressed again.
          pending = await readPending();
        } catch (error) {
          problem = messageOf(error);
        }
        redraw();
      }

      async function run(): Promise<void> {
        // The button is disabled only from the next drawing on, so a second press before that is
        // stopped here.
        if (!board || isImporting) return;
        // The set is copied, so ticks made while the import runs do not change what was asked for.
        const choice = { source: board.source, assignedToMe: [...mine], files: board.files };
        [isImporting, problem] = [true, ''];
        redraw();
        try {
          const boardId = await stayOpenFor(runAttempt(person, (attempt) => ways.import(attempt, choice)));
          // Without an id, or when the sheet is no longer current, the person stays where they
          // are.
          if (boardId && current()) {
            // Focus is not handed back, since the next line leaves for the new board.
            close({ returnFocus: false });
            boards.go(boardAddress(boardId, null));
          }
        } catch (error) {
          console.warn('boards: one was not imported:', error);
          problem = messageOf(error);
        }
        isImporting = false;
        redraw();
      }

      return () => (
        <SheetPage
          id="board-import-title"
          title="Import a board"
          close={close}
          buttons={
            <button class="primary" type="button" disabled={!board || isImporting} onClick={() => void run()}>
              {isImporting ? 'Importing…' : 'Import'}
            </button>
          }
        >
          <label class="field">
            <span class="label">A board that was exported here, or from Trello as JSON</span>
            <input
              type="file"
              accept=".json,application/json"
              autocomplete="off"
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

type PreviewProps = { readonly board: ReadBoard; readonly mine: Set<string> };

function Preview({ board: { source, warnings, files }, mine }: PreviewProps) {
  const { board, columns, cards, members } = source;
  // A set, so a person gets one checkbox however many cards they have: cards given to a and b, and
  // to b alone, list a and b.
  const assignees = new Set(cards.flatMap((card) => card.assignees));
  // An unknown member, or one with an empty name, shows as the start of the id: abcdefghijklmnop
  // becomes abcdefghijkl…
  const nameOf = (id: string) => members.find((member) => member.id === id)?.name || `${id.slice(0, 12)}…`;
  return (
    <section class="part" aria-labelledby="import-name">
      <h3 id="import-name" dir="auto">
        {board.name || UNTITLED}
      </h3>
      <p role="status">
        Lists: {columns.length}, cards: {cards.length}, files: {files.length}. Nobody else sees the new board before you
        share it.
      </p>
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
      {warnings.length > 0 && (
        <ul class="hint board-warnings">
          {warnings.map((warning) => (
            <li key={warning}>{warning}</li>
          ))}
        </ul>
      )}
    </section>
  );
}
