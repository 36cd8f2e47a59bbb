import { type Asking, startAsking } from '../../../lib/board/approval/ask.ts';
import { readApprovalDescriptor } from '../../../lib/board/approval/read-descriptor.ts';
import { createOwnedBoard, type NewBoard } from '../../../lib/board/create/create-board.ts';
import type { EnterNeeds } from '../../../lib/board/join/enter-board.ts';
import { type JoinOutcome, joinBoard } from '../../../lib/board/join/join-board.ts';
import { joinApprovedBoard, rejoinEndedBoard } from '../../../lib/board/join/rejoin.ts';
import { listPendingInvitations, retainBoardInvitation } from '../../../lib/board/link/pending.ts';
import { joinRefusalReason } from '../../../lib/board/link/refusal.ts';
import type { ImportChoice } from '../../../lib/board/portable/import-request.ts';
import type { BoardSession } from '../../../lib/board/ports.ts';
import { rememberBoardName } from '../../../lib/board/store/boards-here.ts';
import { type Attempt, runAttempt } from '../../../lib/flow/attempt.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { type FoundBoard, openFoundBoard } from './found-boards.ts';

export type WaysInNeeds = {
  readonly entering: EnterNeeds;
  readonly locks: LockManager;
  /** Those that a new board may use. */
  readonly relays: readonly string[];
  /** What stands before the "#" of its link. */
  readonly linkBase: string;
  /** A board is on this device that was not there before. */
  arrived(): void;
};

/** How boards come onto this device. Each way gives the board, and throws the sentence for the person. */
export type WaysIn = {
  make(attempt: Attempt, board: NewBoard): Promise<string>;
  /** A board that waits comes by itself, once its keeper's device has been there or the person is let in. */
  enter(attempt: Attempt, link: string): Promise<Entered>;
  /** Back onto a board that has ended here, which is open in this window. */
  comeBack(attempt: Attempt, link: string, session: BoardSession): Promise<Entered>;
  openFound(attempt: Attempt, board: FoundBoard, isKeeping: boolean): Promise<string>;
  import(attempt: Attempt, choice: ImportChoice): Promise<string>;
  /** Goes on with boards of which the relays lacked something. */
  goOn(): Promise<void>;
  /** Calls the listener when a board that was waited for may have come. */
  onChange(listener: () => void): () => void;
  readonly asking: Asking;
};

export type Entered = {
  readonly boardId: string;
  /** Where the link has led. Of a board that has ended here, a copy is left: the person decides whether to go back onto it. */
  readonly status: 'joined' | 'waiting' | 'asked' | 'ended';
};

export function createWaysIn({ entering, locks, relays, linkBase, arrived }: WaysInNeeds): WaysIn {
  const { person, database } = entering;
  async function tellArrival(joining: Promise<JoinOutcome>): Promise<JoinOutcome> {
    const joined = await joining;
    if (joined.status === 'joined') arrived();
    return joined;
  }
  const join = (attempt: Attempt, boardId: string) => tellArrival(joinBoard(attempt, boardId, entering));
  const asking = startAsking({
    ...entering,
    join: (attempt, boardId) => tellArrival(joinApprovedBoard(attempt, boardId, { ...entering, locks })),
  });
  const changed = createListeners('boards');
  const awaited = new Map<string, (attempt: Attempt) => Promise<unknown>>();

  async function make(attempt: Attempt, board: NewBoard): Promise<string> {
    const boardId = await createOwnedBoard(attempt, board, { ...entering, relays, linkBase });
    // the board itself is here, and knows its name
    await rememberBoardName(database, boardId, board.name).catch((error) =>
      console.warn('boards: a name is not kept:', error),
    );
    arrived();
    return boardId;
  }

  /** Sends a request to join, for a link by which people only ask. */
  async function ask(attempt: Attempt, link: string, refusal: unknown): Promise<Entered> {
    const descriptor =
      joinRefusalReason(refusal) === 'unsupported' ? await readApprovalDescriptor(attempt, link, entering) : null;
    if (!descriptor) throw refusal;
    await attempt.step(asking.ask(link, descriptor));
    return { boardId: descriptor.boardId, status: 'asked' };
  }

  async function openFound(attempt: Attempt, board: FoundBoard, isKeeping: boolean): Promise<string> {
    const { boardId, name = '' } = board;
    awaited.delete(boardId);
    await openFoundBoard(attempt, board, {
      ...entering,
      otherRelays: relays,
      isKeeping,
      awaits: () => awaited.set(boardId, (again) => openFound(again, board, isKeeping)),
    });
    await rememberBoardName(database, boardId, name);
    return boardId;
  }

  return {
    make,
    async enter(attempt, link) {
      let boardId: string;
      try {
        boardId = await retainBoardInvitation(attempt, link, entering);
      } catch (refusal) {
        return ask(attempt, link, refusal);
      }
      const here = await attempt.step(() => database.read(['boards'], (all) => all.ofBoard(boardId).get('boards')));
      if (here?.ended) return { boardId, status: 'ended' };
      return { boardId, ...(await join(attempt, boardId)) };
    },
    async comeBack(attempt, link, session) {
      const boardId = await retainBoardInvitation(attempt, link, entering);
      if (boardId !== session.boardId) throw new Error('The link is for another board');
      return { boardId, ...(await rejoinEndedBoard(attempt, session, entering)) };
    },
    openFound,
    async import(attempt, choice) {
      const { importPortableBoard } = await attempt.step(import('../../../lib/board/portable/import-board.ts'));
      return importPortableBoard(attempt, choice, {
        ...entering,
        createBoard: (step, { name, boardId, fill, also }) => make(step, { name, content: { boardId, fill, also } }),
      });
    },
    async goOn() {
      const invited = await listPendingInvitations(database, person.pubkey);
      const ways = [...invited.map((boardId) => (attempt: Attempt) => join(attempt, boardId)), ...awaited.values()];
      for (const way of ways) {
        await runAttempt(person, way).catch((error) => console.warn('boards: one cannot be opened yet:', error));
      }
      if (ways.length > 0) changed.tell();
    },
    onChange: changed.add,
    asking,
  };
}
