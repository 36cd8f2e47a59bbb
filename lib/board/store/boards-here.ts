import type { BoardRow } from './board-rows.ts';
import type { PlosketDatabase } from './open-database.ts';

/** A board that a person has on this device. */
export type DeviceBoard = {
  readonly boardId: string;
  /** Whether the person made the board here or joined it. */
  readonly kind: 'owned' | 'joined';
  /** Whether only this device has the board. */
  readonly localOnly: boolean;
  /** The name that the board had when it was last open. */
  readonly name: string | null;
  readonly ended?: NonNullable<BoardRow['ended']>;
};

/** The name of a board that has none. */
export const UNTITLED = 'Untitled board';

type Owner = { readonly person: string; readonly device: string };

const nameRow = (boardId: string) => `ui:board-name:${boardId}`;

/** Lists the person's boards on this device, the newest first. */
export const listDeviceBoards = (database: PlosketDatabase, owner: Owner): Promise<readonly DeviceBoard[]> =>
  database.read(['boards', 'device'], async ({ boards, device }) => {
    const own = (await boards()).flatMap((board) => {
      const kind = kindFor(board, owner);
      return kind ? [{ board, kind }] : [];
    });
    own.sort((a, b) => b.board.created - a.board.created || (a.board.boardId < b.board.boardId ? -1 : 1));
    return Promise.all(
      own.map(async ({ board: { boardId, localOnly, ended }, kind }) => {
        const kept = await device.get(nameRow(boardId));
        const name = typeof kept?.value === 'string' ? kept.value : null;
        return { boardId, kind, localOnly, name, ...(ended && { ended }) };
      }),
    );
  });

/** Null for a board of another person, and for one that is not all here yet. */
function kindFor(board: BoardRow, { person, device }: Owner): DeviceBoard['kind'] | null {
  if (board.creationPhase && board.creator === person && board.device === device) return 'owned';
  const hasJoined = board.joinPhase === 'ready' && board.joinedPerson === person && board.joinedDevice === device;
  return hasJoined ? 'joined' : null;
}

export const rememberBoardName = (database: PlosketDatabase, boardId: string, value: string): Promise<void> =>
  database.write(['device'], ({ device }) => device.put({ id: nameRow(boardId), value }));

const backupRow = (person: string) => `ui:key-ack:${person}`;

/** When the person said that a copy of their key lies elsewhere, or that they will see to it later. Null before they were asked. */
export type KeyBackup = number | 'later' | null;

export const readKeyBackup = (database: PlosketDatabase, person: string): Promise<KeyBackup> =>
  database.read(['device'], async ({ device }) => {
    const value = (await device.get(backupRow(person)))?.value;
    return value === 'later' || Number.isSafeInteger(value) ? (value as KeyBackup) : null;
  });

export const saveKeyBackup = (database: PlosketDatabase, person: string, value: number | 'later'): Promise<void> =>
  database.write(['device'], ({ device }) => device.put({ id: backupRow(person), value }));

const serversRow = (person: string) => `ui:file-servers:${person}`;

/** The file servers that keep the person's list of boards. */
export const readFileServers = (database: PlosketDatabase, person: string): Promise<readonly string[]> =>
  database.read(['device'], async ({ device }) => {
    const value = (await device.get(serversRow(person)))?.value;
    return Array.isArray(value) && value.every((each) => typeof each === 'string') ? value : [];
  });

export const saveFileServers = (database: PlosketDatabase, person: string, servers: readonly string[]): Promise<void> =>
  database.write(['device'], ({ device }) => device.put({ id: serversRow(person), value: [...servers] }));
