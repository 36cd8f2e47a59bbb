import { expect } from 'vitest';
import * as Y from 'yjs';
import { type BoardDocument, openBoardDocument } from './board-document.ts';
import { addColumn } from './columns.ts';
import { initMeta } from './meta.ts';
import { stripUpdateAfterOverwriteCheck } from './overwrite-check.ts';
import { checkUpdateShape } from './update-shape.ts';

export const ANN = 'a'.repeat(64);

export type TestBoard = BoardDocument & {
  /** Its own, as others get them. */
  readonly edits: Uint8Array[];
  readonly clock: { now: number; nowMs(): number };
};

/** A board on one device. Whatever is done there must be an edit that others take. */
export function createTestBoard(clientID: number, beginning?: Uint8Array): TestBoard {
  const doc = Object.assign(new Y.Doc(), { clientID });
  if (beginning) Y.applyUpdate(doc, beginning);
  const clock = { now: 1000, nowMs: () => clock.now };
  const edits: Uint8Array[] = [];
  doc.on('update', (update, _origin, _doc, transaction) => {
    if (!transaction.local) return;
    const edit = stripUpdateAfterOverwriteCheck(transaction, update);
    expect(edit).toMatchObject({ ok: true });
    if (!edit.ok) return;
    expect(checkUpdateShape(edit.stripped)).toMatchObject({ ok: true });
    edits.push(edit.stripped);
  });
  return Object.assign(openBoardDocument(clock, doc), { edits, clock });
}

/** A board with two columns. */
export function createSeededBoard(): TestBoard {
  const board = createTestBoard(1);
  board.doc.transact(() => {
    initMeta(board, { boardId: 'room', name: 'Tea' });
    addColumn(board, 'To do', { id: 'todo' });
    addColumn(board, 'Done', { id: 'done', isDone: true });
  });
  return board;
}

/** The same board on several devices. */
export const createDevices = (...clientIDs: number[]): TestBoard[] => {
  const state = Y.encodeStateAsUpdate(createSeededBoard().doc);
  return clientIDs.map((clientID) => createTestBoard(clientID, state));
};

export function exchange(boards: readonly TestBoard[]): void {
  const edits = boards.flatMap((board) => board.edits);
  for (const { doc } of boards) for (const edit of edits) Y.applyUpdate(doc, edit);
}
