import { type RestoreNeeds, type RestoreOutcome, restoreBoard } from '../../../lib/board/join/restore-board.ts';
import { boardRemovedKey } from '../../../lib/board/remove-from-device/remove-board.ts';
import type { SavedBoard } from '../../../lib/board/saved-list/board-list.ts';
import { LostListError } from '../../../lib/board/saved-list/recovery-access.ts';
import type { PlosketDatabase } from '../../../lib/board/store/open-database.ts';
import { type Attempt, Overtaken } from '../../../lib/flow/attempt.ts';
import type { SavedBoards } from './saved-boards.ts';

/** A board of the person's list that is not on this device. */
export type FoundBoard = SavedBoard & { readonly manifestId: string };

type FindNeeds = {
  readonly person: { readonly pubkey: string };
  readonly database: PlosketDatabase;
  readonly saved: Pick<SavedBoards, 'read'>;
};

const NOT_READ = 'Your list of boards could not be read. Check your signer and your connection, and try again.';
const NOT_OPENED = 'The board could not be opened. It stays in your list. Try again.';

const STILL_AWAY: Readonly<Record<Exclude<RestoreOutcome['status'], 'restored'>, string>> = {
  waiting: 'The board’s relays do not have all of it yet. It opens here once another of its devices has sent the rest.',
  closed: 'This board was closed for everybody.',
  removed: 'This board has gone on without you. Ask for its new link.',
  'missing-copy': 'This board has gone on without you. Ask for its new link.',
};

export async function findBoards(attempt: Attempt, needs: FindNeeds): Promise<readonly FoundBoard[]> {
  const { person, database, saved } = needs;
  const { boards, manifestId } = await saved.read(attempt).catch((error) => {
    throw sentence(error, NOT_READ);
  });
  if (!manifestId) return [];
  const isWanted = ({ boardId, membership }: SavedBoard) =>
    database.read(['boards', 'device'], async (all) => {
      if (await all.ofBoard(boardId).get('boards')) return false;
      const removed = await all.device.get(boardRemovedKey({ person: person.pubkey, boardId }));
      // the keeper of a board can come back to it
      return !removed?.kind || (removed.kind === 'left-local' && membership.authorityKey !== undefined);
    });
  const wanted = await attempt.step(Promise.all(boards.boards.map(isWanted)));
  return boards.boards.filter((_, index) => wanted[index]).map((board) => ({ ...board, manifestId }));
}

type OpenNeeds = Omit<RestoreNeeds, 'manifestId'> & {
  /** The board can be opened later on. */
  awaits(): void;
};

/** Throws the sentence for the person when the board does not come onto this device. */
export async function openFoundBoard(attempt: Attempt, board: FoundBoard, needs: OpenNeeds): Promise<void> {
  const { manifestId, ...saved } = board;
  const { status } = await restoreBoard(attempt, saved, { ...needs, manifestId }).catch((error) => {
    throw sentence(error, NOT_OPENED);
  });
  if (status === 'waiting') needs.awaits();
  if (status !== 'restored') throw new Error(STILL_AWAY[status]);
}

/** Gives a sentence for a failure whose own text would tell the person nothing. */
function sentence(error: unknown, text: string): unknown {
  if (error instanceof Overtaken || error instanceof LostListError) return error;
  console.warn('boards: the saved list:', error);
  return new Error(text);
}
