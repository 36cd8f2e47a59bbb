import type { Clock } from '../../flow/clock.ts';
import type { BoardSession } from '../ports.ts';
import { WriterFenceError } from '../session/errors.ts';
import { deviceKey } from '../session/installation.ts';
import type { BoardRows } from '../store/rows.ts';
import type { BoardView, CardSnapshot } from '../view.ts';
import type { CardDisclosure } from './disclosure.ts';

/** A board on which this window writes. */
export type BoardAtWork = { readonly session: BoardSession; readonly clock: Clock };

type Actor = Pick<CardDisclosure, 'person' | 'device' | 'boardId'>;

export function assertOfSession({ boardId, device }: BoardSession, actor: Actor): void {
  if (actor.boardId !== boardId || actor.device !== device) throw new WriterFenceError();
}

/** Throws unless the board belongs to that person and device here. Needs the stores `boards` and `device`. */
export async function assertPersonsBoard(rows: BoardRows, { person, device }: Actor): Promise<void> {
  const board = await rows.get('boards');
  const [owner, ownerDevice] = board?.creationPhase
    ? [board.creator, board.device]
    : [board?.joinedPerson, board?.joinedDevice];
  const isTheirs = owner === person && ownerDevice === device && !board?.ended;
  if (!isTheirs || (await deviceKey(rows)).pubkey !== device) throw new WriterFenceError();
}

/** Null when it is archived, or its list is. */
export function liveCard(
  { records, columns }: Pick<BoardView, 'records' | 'columns'>,
  cardId: string,
): CardSnapshot | null {
  const card = records.find(({ id, archived }) => id === cardId && !archived);
  return card && isLiveColumn(columns, card.status) ? card : null;
}

export const isLiveColumn = (columns: BoardView['columns'], columnId: string): boolean =>
  columns.some(({ id, archived }) => id === columnId && !archived);
