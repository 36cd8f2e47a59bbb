import { type Asking, startAsking } from '../../../lib/board/approval/ask.ts';
import { readApprovalDescriptor } from '../../../lib/board/approval/read-descriptor.ts';
import { createOwnedBoard, type NewBoard } from '../../../lib/board/create/create-board.ts';
import type { EnterNeeds } from '../../../lib/board/join/enter-board.ts';
import { joinBoard } from '../../../lib/board/join/join-board.ts';
import { listPendingInvitations, retainBoardInvitation } from '../../../lib/board/link/pending.ts';
import { joinRefusalReason, joinRefusalText } from '../../../lib/board/link/refusal.ts';
import type { ImportChoice } from '../../../lib/board/portable/import-request.ts';
import { type Attempt, runAttempt } from '../../../lib/flow/attempt.ts';
import { type FoundBoard, openFoundBoard } from './found-boards.ts';
import { rememberBoardName } from './own-boards.ts';

export type WaysInNeeds = {
  readonly entering: EnterNeeds;
  /** Those that a new board may use. */
  readonly relays: readonly string[];
  /** What stands before the "#" of its link. */
  readonly linkBase: string;
};

/** How boards come onto this device. Each way gives the board, and throws the sentence for the person. */
export type WaysIn = {
  make(attempt: Attempt, board: NewBoard): Promise<string>;
  /** Gives none where the person has to be let in first. */
  enter(attempt: Attempt, link: string): Promise<string | undefined>;
  openFound(attempt: Attempt, board: FoundBoard, isKeeping: boolean): Promise<string>;
  import(attempt: Attempt, choice: ImportChoice): Promise<string>;
  /** Goes on with boards of which the relays lacked something. Says whether there were any. */
  goOn(): Promise<boolean>;
  readonly asking: Asking;
};

export function createWaysIn({ entering, relays, linkBase }: WaysInNeeds): WaysIn {
  const { person, database } = entering;
  const join = (attempt: Attempt, boardId: string) => joinBoard(attempt, boardId, entering);
  const asking = startAsking({ ...entering, join });
  const awaited = new Map<string, (attempt: Attempt) => Promise<unknown>>();

  async function make(attempt: Attempt, board: NewBoard): Promise<string> {
    const boardId = await createOwnedBoard(attempt, board, { ...entering, relays, linkBase });
    await rememberBoardName(database, boardId, board.name);
    return boardId;
  }

  async function ask(attempt: Attempt, link: string, refusal: unknown): Promise<string | undefined> {
    const descriptor =
      joinRefusalReason(refusal) === 'unsupported' ? await readApprovalDescriptor(attempt, link, entering) : null;
    if (!descriptor) throw refusal;
    const { boardId } = descriptor;
    const here = await attempt.step(() => database.read(['boards'], (all) => all.ofBoard(boardId).get('boards')));
    if (here) return boardId;
    await attempt.step(asking.ask(link, descriptor));
    return undefined;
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
        // by some links, people only ask
        return ask(attempt, link, refusal);
      }
      const { status } = await join(attempt, boardId);
      if (status === 'waiting') throw new Error(joinRefusalText(status, ''));
      return boardId;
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
      return ways.length > 0;
    },
    asking,
  };
}
