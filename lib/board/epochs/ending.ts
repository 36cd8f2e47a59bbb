import { nowSeconds } from '../../flow/clock.ts';
import { markInvitationJoined } from '../link/joined.ts';
import type { BoardTurn } from '../ports.ts';
import { countUnsentChanges } from '../remove-from-device/remove-board.ts';
import { WriterFenceError } from '../session/errors.ts';
import { isPersonsBoard } from '../session/installation.ts';
import type { BoardRow } from '../store/board-rows.ts';
import type { EpochTransitionRow } from '../store/epoch-rows.ts';
import type { StoreName } from '../store/schema.ts';
import type { EndedBoard } from '../view.ts';
import { deleteWaitingFilesOf } from '../waiting-files/waiting-rows.ts';
import type { FollowNeeds } from './follow.ts';
import { isOpened } from './freeze.ts';
import { HELD_STORES, readHeldBoard } from './held-board.ts';
import { readJournal } from './journal.ts';
import { rekeyEpoch } from './winner.ts';

type EndingNeeds = Pick<FollowNeeds, 'session' | 'person' | 'clock'>;

const STORES = [...HELD_STORES, 'batches', 'outbox'] as const satisfies readonly StoreName[];

/**
 * Ends the board on this device, after a key that is not for it. What was there can still be read. Gives null when there is no such key, or
 * when another one has won meanwhile.
 */
export function endBoardMembership({ session, person, clock }: EndingNeeds, epoch: number): Promise<EndedBoard | null> {
  return session.turn(
    STORES,
    async (turn) => {
      const { rows, save } = turn;
      const known = await rows.get('boards');
      if (known?.ended) return known.ended;
      const held = await readHeldBoard(turn, session, person.pubkey);
      const row = await rows.get('epochTransitions', epoch);
      if (!held || !row || !isEnd(row, held.board) || !(await leadsOn(turn, row))) return null;
      const journal = await readJournal(turn, held.owner);
      const isBeaten = journal?.rekeys.some((event) => rekeyEpoch(event) === epoch && event.id < row.winner.id);
      if (isBeaten) return null;

      const { winner, rekeyCreatedAt, outcome } = row;
      const ended: EndedBoard = {
        kind: outcome === 'closed' ? outcome : held.board.creationPhase ? 'keeper-removed' : (outcome as 'removed'),
        epoch,
        rekeyId: winner.id,
        rekeyCreatedAt,
        at: nowSeconds(clock),
        unsentChanges: await countUnsentChanges(rows),
        acknowledged: false,
      };
      if (outcome === 'closed') {
        for (const { id } of await rows.outbox.all()) await rows.outbox.delete(id);
        await rows.deleteAll('batches');
      }
      await deleteWaitingFilesOf(rows.device, { person: person.pubkey, boardId: session.boardId });
      const { stash: _stash, ...board } = held.board;
      await rows.put('boards', { ...board, ended });
      if (board.joinPhase) await markInvitationJoined(rows.device, person.pubkey, session.boardId);
      await rows.put('epochTransitions', { ...row, phase: 'ended' });
      save({});
      return ended;
    },
    { mayHaveEnded: true },
  );
}

/** The person has read that the board ended, and keeps it for reading. */
export function acknowledgeEndedBoard({ session, person }: Pick<EndingNeeds, 'session' | 'person'>): Promise<void> {
  const acknowledge = async ({ rows, save }: BoardTurn) => {
    const board = await rows.get('boards');
    if (!board?.ended || !isPersonsBoard(board, person.pubkey, session.device)) throw new WriterFenceError();
    if (board.ended.acknowledged) return;
    await rows.put('boards', { ...board, ended: { ...board.ended, acknowledged: true } });
    save({});
  };
  return session.turn(['boards'], acknowledge, { mayHaveEnded: true });
}

/** The keeper's own device is never removed, but another one of theirs can have closed the board or made it anew. */
const isEnd = ({ phase, outcome, replaced, closureLoser }: EpochTransitionRow, { creationPhase }: BoardRow): boolean =>
  phase === 'followed' &&
  outcome !== 'opened' &&
  (!creationPhase || outcome === 'closed' || replaced !== undefined || closureLoser !== undefined);

/** Whether this key leads to the one at which the board ended. A member who was away may have followed several keys before. */
async function leadsOn({ rows, counters }: BoardTurn, { epoch, fromEpoch, replaced }: EpochTransitionRow) {
  if (replaced && counters.currentEpoch === epoch) return true;
  for (let at = fromEpoch; at > counters.currentEpoch; at--) {
    if (!isOpened(await rows.get('epochTransitions', at))) return false;
  }
  return fromEpoch >= counters.currentEpoch;
}
