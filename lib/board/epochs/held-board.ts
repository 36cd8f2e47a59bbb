import type { RekeySource } from '../../room/epochs/rekey-reader.ts';
import type { BoardSession, BoardTurn } from '../ports.ts';
import { isCurrent, isPersonsBoard, isShared } from '../session/installation.ts';
import type { BoardRow, ReceiverAnchor } from '../store/board-rows.ts';
import type { EpochRow } from '../store/epoch-rows.ts';
import { boardRoomId, installedEpochs } from '../store/installed-epochs.ts';
import type { StoreName } from '../store/schema.ts';
import { JOURNAL_STORES, type JournalOwner } from './journal.ts';

/** A board that this device shares with others, as it stands before it goes on to another epoch. */
export type HeldBoard = {
  readonly board: BoardRow;
  readonly anchor: ReceiverAnchor;
  /** The first one first. */
  readonly epochs: readonly EpochRow[];
  /** How rekeys of the board are known. */
  readonly source: RekeySource;
  readonly owner: JournalOwner;
};

export const HELD_STORES = [...JOURNAL_STORES, 'epochTransitions'] as const satisfies readonly StoreName[];

/** Null when there is nothing to follow: only this device has the board, it belongs to another person, or it was left. */
export async function readHeldBoard(
  { rows, counters }: BoardTurn,
  { boardId, device }: Pick<BoardSession, 'boardId' | 'device'>,
  person: string,
): Promise<HeldBoard | null> {
  const board = await rows.get('boards');
  const anchor = board?.receiverAnchor;
  if (!board || !anchor || !isShared(board) || !isPersonsBoard(board, person, device)) return null;
  if (!isCurrent(board, counters)) throw new Error('Installed epochs are unavailable');
  const epochs = installedEpochs(await rows.all('epochs'), anchor);
  const source = { roomId: boardRoomId(anchor, epochs), authority: anchor.authority };
  return { board, anchor, epochs, source, owner: { boardId, person, device } };
}
