import { isHexKey, isRecord } from '../../../lib/check.ts';
import { sanitiseDisplayName } from '../../../lib/room/names.ts';
import { readAllRecords, readRecord, unlessSealed, writeRecord } from '../records/records.ts';
import type { PersonStore } from '../records/stores.ts';

/** The chat to which a board belongs on this device. It changes nothing of who is on the board. */
export type BoardContext = {
  readonly boardId: string;
  readonly boardName: string;
  readonly project?: BoardScope;
  /** The chat whose agents can be handed its cards. */
  readonly room?: BoardScope;
};

export type BoardScope = { readonly id: string; readonly name: string };

const BOARD_ID = /^[\w-]{1,160}$/;
const LONGEST_SCOPE_ID = 200;

export const boardContextKey = (account: string, boardId: string): string =>
  `quendle.board-context.v1.${account}.${boardId}`;

/** Null where there is none. */
export const readBoardContext = (store: PersonStore, account: string, boardId: string): BoardContext | null =>
  unlessSealed(() => readRecord(store, boardContextKey(account, boardId), readerOf(boardId)), null);

/** The contexts of all boards, in the order of their names. */
export function listBoardContexts(store: PersonStore, account: string): readonly BoardContext[] {
  if (!isHexKey(account)) return [];
  return readAllRecords(store, boardContextKey(account, ''), readContext)
    .flatMap(({ id, value }) => (value?.boardId === id ? [value] : []))
    .sort((a, b) => a.boardName.localeCompare(b.boardName, 'en-GB') || (a.boardId < b.boardId ? -1 : 1));
}

export function saveBoardContext(store: PersonStore, account: string, context: BoardContext): void {
  const checked = readContext(context);
  if (!checked || !isHexKey(account)) throw new Error('Invalid board context');
  writeRecord(store, boardContextKey(account, checked.boardId), checked);
}

export const boardContextLabel = ({ project, room, boardName }: BoardContext): string =>
  ['Quendle', project?.name, room?.name, boardName].filter(Boolean).join(' · ');

const readerOf = (boardId: string) => (value: unknown) => {
  const context = readContext(value);
  return context?.boardId === boardId ? context : null;
};

function readContext(value: unknown): BoardContext | null {
  if (!isRecord(value) || typeof value.boardId !== 'string' || !BOARD_ID.test(value.boardId)) return null;
  const project = readScope(value.project, 'Project');
  const room = readScope(value.room, 'Chat');
  if (typeof value.boardName !== 'string' || project === null || room === null) return null;
  return {
    boardId: value.boardId,
    boardName: sanitiseDisplayName(value.boardName) ?? 'Untitled board',
    ...(project && { project }),
    ...(room && { room }),
  };
}

/** Undefined where there is none, null for one that cannot be read. */
function readScope(value: unknown, unnamed: string): BoardScope | null | undefined {
  if (value === undefined) return undefined;
  if (!isRecord(value) || typeof value.id !== 'string' || typeof value.name !== 'string') return null;
  const { id, name } = value;
  return id !== '' && id.length <= LONGEST_SCOPE_ID ? { id, name: sanitiseDisplayName(name) ?? unnamed } : null;
}
