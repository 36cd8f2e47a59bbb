import * as Y from 'yjs';
import { type BoardDocument, openBoardDocument } from '../document/board-document.ts';
import { checklistAdd } from '../document/card-details.ts';
import { createRecord, updateRecordFields } from '../document/cards.ts';
import { addColumn } from '../document/columns.ts';
import { addBoardView, initMeta } from '../document/meta.ts';
import { deriveClientId } from '../encoding/client-ids.ts';
import { MAX_UPDATE_BYTES } from '../encoding/kinds.ts';
import type { BoardSession } from '../ports.ts';
import { type OpenWriter, openWriter } from '../session/board-session.ts';
import { type OwnEdit, readOwnEdit } from '../session/commit.ts';
import { boardTemplate } from './templates.ts';

export type SeedParts = {
  readonly boardId: string;
  /** The public key of this device. */
  readonly device: string;
  /** Milliseconds. All that is on the board dates from then. */
  readonly createdAt: number;
  /** Writes what the board begins with, in as many transactions as it likes. None may be larger than an edit can be. */
  fill(board: BoardDocument): void;
};

type NewContents = { readonly boardId: string; readonly name: string; readonly template?: string };

const MERGED_AT_ONCE = 64;

/** The first edits of a new board, one behind the other: as few as it takes so that each can be sent. */
export function buildSeed({ boardId, device, createdAt, fill }: SeedParts): readonly OwnEdit[] {
  const doc = Object.assign(new Y.Doc(), { clientID: deriveClientId(boardId, device, 0) });
  const edits: OwnEdit[] = [];
  doc.on('update', (update, _origin, _doc, transaction) => void edits.push(readOwnEdit(update, transaction)));
  try {
    fill(openBoardDocument({ nowMs: () => createdAt }, doc));
    return joinEdits(edits);
  } finally {
    doc.destroy();
  }
}

/** Lists and a few cards for a board on which nothing is yet, as one edit. */
export function writeStarterBoard(board: BoardDocument, { boardId, name, template = 'default' }: NewContents): void {
  const { cards } = boardTemplate(template);
  board.doc.transact(() => {
    initMeta(board, { boardId, name });
    const status = addColumn(board, 'To do');
    addColumn(board, 'Doing');
    addColumn(board, 'Done', { isDone: true });
    for (const { title, description, checklist = [] } of cards) {
      const id = createRecord(board, { status, title, starter: true });
      if (description) updateRecordFields(board, id, { description });
      for (const item of checklist) checklistAdd(board, id, item, {});
    }
    addBoardView(board, 'Board');
  });
}

/** Opens a new board that lies on this device alone. */
export async function createLocalBoard(open: OpenWriter, name: string): Promise<BoardSession> {
  const board = await openWriter(open);
  try {
    await seedLocalBoard(board, name);
    return board;
  } catch (error) {
    await board.close();
    throw error;
  }
}

async function seedLocalBoard({ boardId, commit }: BoardSession, name: string): Promise<void> {
  await commit((board) => {
    if (board.doc.store.clients.size > 0) throw new Error('board already has durable updates');
    writeStarterBoard(board, { boardId, name });
    return undefined;
  });
}

function joinEdits(edits: readonly OwnEdit[]): readonly OwnEdit[] {
  const joined: OwnEdit[][] = [];
  let size = 0;
  for (const edit of edits) {
    const last = joined.at(-1);
    size += edit.bytes.length;
    if (last && size <= MAX_UPDATE_BYTES) {
      last.push(edit);
      continue;
    }
    joined.push([edit]);
    size = edit.bytes.length;
  }
  return joined.map(joinNeighbours);
}

function joinNeighbours(edits: readonly OwnEdit[]): OwnEdit {
  const [first, last] = [edits[0], edits.at(-1)] as [OwnEdit, OwnEdit];
  return {
    bytes: mergeUpdates(edits.map(({ bytes }) => bytes)),
    clientId: first.clientId,
    start: first.start,
    end: last.end,
  };
}

/** The time that the library takes grows with the square of their number. */
function mergeUpdates(updates: readonly Uint8Array[]): Uint8Array {
  if (updates.length <= MERGED_AT_ONCE) return Y.mergeUpdates([...updates]);
  const merged: Uint8Array[] = [];
  for (let at = 0; at < updates.length; at += MERGED_AT_ONCE) {
    merged.push(Y.mergeUpdates(updates.slice(at, at + MERGED_AT_ONCE)));
  }
  return mergeUpdates(merged);
}
