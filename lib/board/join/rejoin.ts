import { wipe } from '../../crypto/bytes.ts';
import type { Attempt } from '../../flow/attempt.ts';
import { once } from '../../flow/once.ts';
import { FREEZE_STORES, judgeFirstRecords } from '../epochs/freeze.ts';
import { installEpoch } from '../epochs/install-epoch.ts';
import { loadLocalIdentity } from '../keys/local-identity.ts';
import type { BoardSession, BoardTurn } from '../ports.ts';
import { UNKNOWN_OWNERS } from '../record/carried.ts';
import { type OpenWriter, openWriter } from '../session/board-session.ts';
import type { EnterNeeds } from './enter-board.ts';
import { anchorOf } from './install-board.ts';
import { type AdmittedBoard, type JoinNeeds, type JoinOutcome, joinBoard } from './join-board.ts';

/**
 * Brings a person back onto a board that ended for them here, by the link that they have opened since. Edits of theirs that no relay has
 * stay: once the board is open again, its duties read what has come meanwhile, and make those edits anew. The session closes.
 */
export const rejoinEndedBoard = (attempt: Attempt, session: BoardSession, needs: EnterNeeds): Promise<JoinOutcome> =>
  once(session, 'rejoin', async () => {
    const outcome = await joinBoard(attempt, session.boardId, { ...needs, comeBack: comeBackOn(session, needs) });
    if (outcome.status === 'joined') await session.close();
    return outcome;
  });

/**
 * Joins a board onto which the person was let after asking, perhaps not for the first time. A copy that has ended here is taken from the
 * window that shows it, which opens it again afterwards.
 */
export const joinApprovedBoard = (
  attempt: Attempt,
  boardId: string,
  needs: EnterNeeds & Pick<OpenWriter, 'locks'>,
): Promise<JoinOutcome> =>
  joinBoard(attempt, boardId, {
    ...needs,
    async comeBack(board, also) {
      const { database, clock, locks } = needs;
      const { pubkey: device, secretKey } = await loadLocalIdentity(database, 'device');
      wipe(secretKey);
      const session = await openWriter({ boardId, device, database, clock, locks, steal: true });
      await comeBackOn(session, needs)(board, also).finally(session.close);
    },
  });

const comeBackOn =
  ({ turn }: BoardSession, { clock }: EnterNeeds): NonNullable<JoinNeeds['comeBack']> =>
  (board, also) =>
    turn(
      [...FREEZE_STORES, ...also.stores],
      async (step) => {
        await also.write(step.rows);
        await rejoinAcrossGap(step, board, clock.nowMs());
      },
      { mayHaveEnded: true },
    );

/** The epochs between were not for this person: nothing of them is ever read here. */
async function rejoinAcrossGap(turn: BoardTurn, board: AdmittedBoard, nowMs: number): Promise<void> {
  const { rows, save } = turn;
  const { keys, checkpoint, secret, records: found } = board;
  const { epoch } = keys;
  const { ended: _ended, ...row } = (await rows.get('boards')) ?? {};
  const judged = await judgeFirstRecords(rows, found, {
    anchor: anchorOf(board),
    carried: new Map([[epoch, UNKNOWN_OWNERS]]),
    now: Math.floor(nowMs / 1000),
  });
  if (!('boardId' in row) || !checkpoint || 'status' in judged) throw new Error('Join installation evidence changed');
  await rows.put('boards', row);
  // the stored transitions led to the end
  await rows.deleteAll('epochTransitions');
  await installEpoch(turn, {
    epoch,
    keys,
    secret,
    winner: { id: checkpoint.winningRekeyId, createdAt: checkpoint.rekeyCreatedAt },
    records: judged,
    owners: UNKNOWN_OWNERS,
    entry: 'skipped',
    drop: 'older epochs',
    nowMs,
  });
  save({ repairPending: false });
}
