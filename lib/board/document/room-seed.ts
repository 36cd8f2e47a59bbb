import * as Y from 'yjs';
import { openBoardDocument } from './board-document.ts';
import { addColumn } from './columns.ts';
// every document of a room's board begins here
import './deep-maps.ts';
import { addBoardView, initMeta } from './meta.ts';

/** The id of each room's board. */
export const ROOM_BOARD = 'room';

/** The client id that every member uses for the first content, so that two copies of it are one. */
const SEED_CLIENT = 1;

/** What the board of a room begins with: the same bytes everywhere, which change nothing where they are already. */
export function roomBoardSeed(): Uint8Array {
  const doc = Object.assign(new Y.Doc(), { clientID: SEED_CLIENT });
  const board = openBoardDocument({ nowMs: () => 0 }, doc);
  initMeta(board, { boardId: ROOM_BOARD, name: 'Board', createdAt: 0 });
  addColumn(board, 'To do', { id: 'todo' });
  addColumn(board, 'Doing', { id: 'doing' });
  addColumn(board, 'Done', { id: 'done', isDone: true });
  addBoardView(board, 'Board', 'board');
  return Y.encodeStateAsUpdate(doc);
}
