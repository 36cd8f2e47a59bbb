import type { PlosketDatabase } from '../../../lib/board/store/open-database.ts';

/** A board of somebody on this device. */
export type OwnBoard = {
  readonly boardId: string;
  /** As it was when it was open last. */
  readonly name: string;
};

/** For a board that nobody has named. */
export const UNTITLED = 'Untitled board';

const nameRow = (boardId: string) => `ui:board-name:${boardId}`;

/** The newest first. */
export const listOwnBoards = (database: PlosketDatabase, person: string): Promise<readonly OwnBoard[]> =>
  database.read(['boards', 'device'], async ({ boards, device }) => {
    const own = (await boards()).filter(({ joinedPerson, creator }) => (joinedPerson ?? creator) === person);
    own.sort((a, b) => b.created - a.created || (a.boardId < b.boardId ? -1 : 1));
    return Promise.all(
      own.map(async ({ boardId }) => {
        const kept = await device.get(nameRow(boardId));
        return { boardId, name: typeof kept?.value === 'string' ? kept.value : '' };
      }),
    );
  });

export const rememberBoardName = (database: PlosketDatabase, boardId: string, value: string): Promise<void> =>
  database.write(['device'], ({ device }) => device.put({ id: nameRow(boardId), value }));
