import { isHexKey } from '../../check.ts';
import type { ViewSnapshot } from '../view.ts';
import type { BoardDocument } from './board-document.ts';
import { createSharedMap, entriesOf, textOf, write } from './shared-map.ts';
import { change } from './undo.ts';

const MEMBER_NAME = 'memberName:';
const LONGEST_MEMBER_NAME = 80;

export type NewBoard = {
  readonly boardId?: string;
  readonly name: string;
  /** Milliseconds. */
  readonly createdAt?: number;
};

export const initMeta = (
  { doc, clock, meta }: BoardDocument,
  { boardId = crypto.randomUUID(), name, createdAt = clock.nowMs() }: NewBoard,
): void =>
  doc.transact(() => {
    for (const [key, value] of Object.entries({ boardId, name, createdAt })) write(meta, key, value);
  });

export const boardIdOf = ({ meta }: BoardDocument): string => textOf(meta, 'boardId');

export const nameOf = ({ meta }: BoardDocument): string => textOf(meta, 'name');

export const setName = (board: BoardDocument, name: string): void =>
  change(board, (put) => put(board.meta, 'name', name));

/** The names that this board shows for people, by public key. */
export function memberNames({ meta }: BoardDocument): Readonly<Record<string, string>> {
  const names: Record<string, string> = {};
  for (const key of meta.keys()) {
    const pubkey = key.slice(MEMBER_NAME.length);
    if (!key.startsWith(MEMBER_NAME) || !isHexKey(pubkey)) continue;
    const name = textOf(meta, key);
    if (name.trim() && name.length <= LONGEST_MEMBER_NAME) names[pubkey] = name;
  }
  return names;
}

/** An empty name takes the person's name away. */
export function setMemberName(board: BoardDocument, pubkey: string, name: string): void {
  if (!isHexKey(pubkey) || name.length > LONGEST_MEMBER_NAME) throw new Error('Invalid member name');
  change(board, (put) => put(board.meta, MEMBER_NAME + pubkey, name.trim()));
}

export function addBoardView(board: BoardDocument, name: string, id: string = crypto.randomUUID()): string {
  change(board, (put) => put(board.views, id, () => createSharedMap({ id, type: 'board', name })));
  return id;
}

export const listViews = ({ views }: BoardDocument): readonly ViewSnapshot[] =>
  entriesOf(views).map(([id, view]) => ({ id, type: textOf(view, 'type'), name: textOf(view, 'name') }));
