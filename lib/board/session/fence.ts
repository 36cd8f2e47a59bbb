import { nextWriterIdentity } from '../receive/identities.ts';
import type { BoardCounters } from '../store/board-rows.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import { BoardEndedError, WriterFenceError, WriterHoldError } from './errors.ts';

type Claim = {
  readonly database: PlosketDatabase;
  readonly boardId: string;
  readonly device: string;
  /** Names the session in whose hands the board is from now on. */
  readonly writer: string;
  /** The one before may still be writing. */
  readonly isTaken: boolean;
};

export const FIRST_COUNTERS: Omit<BoardCounters, 'boardId' | 'writer'> = {
  revision: 1,
  nextDocSeq: 1,
  k: 0,
  currentEpoch: 0,
  writerHold: null,
  countedIdsByEpoch: {},
  lastIdByEpoch: {},
  receiverGeneration: 0,
  repairPending: false,
};

/** Claims the board for this session: from then on, no earlier one can store anything for it. */
export function claimFence({ database, boardId, device, writer, isTaken }: Claim): Promise<void> {
  return database.write(['clients', 'counters', 'voided'], async (all) => {
    const rows = all.ofBoard(boardId);
    const found = await rows.get('counters');
    if (!found) return rows.put('counters', { boardId, writer, ...FIRST_COUNTERS });
    const identity = isTaken ? await nextWriterIdentity(rows, found, device) : null;
    await rows.put('counters', { ...found, ...identity, writer, revision: found.revision + 1 });
  });
}

/** Throws when another session has written for the board since `known`. */
export function checkFence(found: BoardCounters | undefined, known: BoardCounters): BoardCounters {
  if (found?.writer !== known.writer || found.revision !== known.revision) throw new WriterFenceError();
  return found;
}

/** What a person or this device wants to write on the board passes here first. */
export function assertCanWrite({ closingBoard, writerHold }: BoardCounters): void {
  if (closingBoard) throw new Error('This board is closing');
  if (writerHold) throw new WriterHoldError(writerHold);
}

export function assertNotEnded(ended: unknown): void {
  if (ended) throw new BoardEndedError();
}
