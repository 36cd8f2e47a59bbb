import { isHexKey } from '../../../lib/check.ts';
import type { PersonStore } from '../records/stores.ts';

/** Where a board belongs, as its chat last named it: boards that are opened by themselves show it beside their name. */
export type BoardContext = {
  readonly boardId: string;
  readonly boardName: string;
  readonly project?: BoardScope;
  readonly room?: BoardScope;
};

type BoardScope = { readonly id: string; readonly name: string };

/** Gives the checked context, or null when there is none that can be read. */
export type ReadBoardContext = (store: PersonStore, account: string, boardId: string) => BoardContext | null;

export const boardContextKey = (account: string, boardId: string): string =>
  `quendle.board-context.v1.${account}.${boardId}`;

/** By name, as people sort. */
export function listBoardContexts(
  store: PersonStore,
  account: string,
  read: ReadBoardContext,
): readonly BoardContext[] {
  if (!isHexKey(account)) return [];
  const prefix = boardContextKey(account, '');
  return store
    .keys()
    .filter((key) => key.startsWith(prefix))
    .flatMap((key) => read(store, account, key.slice(prefix.length)) ?? [])
    .sort((a, b) => a.boardName.localeCompare(b.boardName, 'en-GB') || (a.boardId < b.boardId ? -1 : 1));
}

export const boardContextTitle = ({ project, room, boardName }: BoardContext): string =>
  ['Quendle', project?.name, room?.name, boardName].filter(Boolean).join(' · ');
