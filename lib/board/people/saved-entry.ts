import { toBase64url, wipe } from '../../crypto/bytes.ts';
import type { Attempt } from '../../flow/attempt.ts';
import { parseCircleMembership, parseEpochInvitationLink } from '../../session/kit.ts';
import type { BoardSession, BoardTurn } from '../ports.ts';
import type { BoardRecordBody } from '../record/check-record.ts';
import { readCurrentRecord } from '../record/installed-record.ts';
import { isSavedName, type SavedBoard } from '../saved-list/board-list.ts';
import type { RecoveryAccess } from '../saved-list/recovery-access.ts';
import { isPersonsBoard, isShared } from '../session/installation.ts';
import { boardRoomId } from '../store/installed-epochs.ts';
import type { KeeperRow } from '../store/keeper-rows.ts';
import type { StoreName } from '../store/schema.ts';
import { readJustRemoved } from './just-removed.ts';

type SaveNeeds = {
  readonly session: BoardSession;
  readonly person: string;
  readonly recovery: Pick<RecoveryAccess, 'sync'>;
};

const ENTRY_STORES = [
  'boards',
  'epochTransitions',
  'epochs',
  'keeper',
  'keeperRekeys',
  'records',
] as const satisfies readonly StoreName[];

/**
 * Writes the board into the person's saved list whenever it has a new key or lies elsewhere. With nothing but their signer, they find it there.
 * Says whether there was something to write.
 */
export async function saveBoardEntry(attempt: Attempt, { session, person, recovery }: SaveNeeds): Promise<boolean> {
  const entry = await attempt.step(() => readUnsavedEntry(session, person));
  if (!entry) return false;
  const { boards: saved } = await attempt.step(recovery.sync(attempt, { v: 1, boards: [entry], labels: [] }));
  const found = saved.boards.find(({ boardId }) => boardId === entry.boardId);
  if (!found || !holds(found, entry)) throw new Error('The recovered list does not hold this board at this epoch');
  await attempt.step(() =>
    session.turn(ENTRY_STORES, async (turn) => {
      const now = await readEntry(turn, session, person);
      const board = await turn.rows.get('boards');
      // the board may have moved meanwhile
      if (!board?.stash || !now || !holds(entry, now)) return;
      await turn.rows.put('boards', { ...board, stash: { ...board.stash, phase: 'written' } });
    }),
  );
  return true;
}

/** Null when the saved list says it already. */
export const readUnsavedEntry = (session: BoardSession, person: string): Promise<SavedBoard | null> =>
  session.turn(ENTRY_STORES, (turn) => readEntry(turn, session, person));

async function readEntry(
  { rows, counters }: BoardTurn,
  { boardId, device, snapshot }: BoardSession,
  person: string,
): Promise<SavedBoard | null> {
  const board = await rows.get('boards');
  const { receiverAnchor: anchor, stash } = board ?? {};
  const isOwn = board && isShared(board) && isPersonsBoard(board, person, device);
  if (!isOwn || !anchor || stash?.phase !== 'pending') return null;
  const epochs = await rows.all('epochs');
  const epoch = epochs.at(-1);
  const records = epoch && (await rows.get('records', epoch.epoch));
  const record = records && readCurrentRecord(records, epoch);
  if (!record || stash.epoch !== counters.currentEpoch || epoch.epoch !== stash.epoch) {
    throw new Error('Saved board entry does not match the installed epoch');
  }
  const keeper = board.joinPhase ? undefined : await rows.get('keeper');
  const winningRekeyId = epoch.winnerId ?? null;
  const membership = parseCircleMembership({
    v: 1,
    roomId: boardRoomId(anchor, epochs),
    authority: anchor.authority,
    current: { epoch: stash.epoch, secret: toBase64url(stash.secret) },
    ...(keeper && keepingOf(keeper, record.body)),
  });
  if (!membership) throw new Error('Saved board entry is invalid');
  const removed = keeper && (await readJustRemoved(rows, epoch.epoch, keeper));
  const { name } = snapshot();
  return {
    boardId,
    created: anchor.created,
    membership,
    winningRekeyId,
    relays: record.body.relays,
    ...(isSavedName(name) && { name }),
    ...(removed && { removalEvidence: { winnerId: winningRekeyId, removed } }),
  };
}

/** The secrets that the keeper needs beside the board's key. */
function keepingOf({ authoritySecretKey, epochZeroSecret }: KeeperRow, { mode, invite }: BoardRecordBody) {
  const authorityKey = toBase64url(authoritySecretKey);
  for (const secret of [authoritySecretKey, epochZeroSecret]) wipe(secret);
  if (mode === 'approve') return { authorityKey };
  const { v, bearer, inviter } = parseEpochInvitationLink(invite).invitation;
  return { authorityKey, invitation: { v, bearer: toBase64url(bearer), inviter } };
}

/** Whether the list's entry still stands for this board: another device of the person may have gone on already. */
function holds({ membership: { current }, winningRekeyId, relays }: SavedBoard, entry: SavedBoard): boolean {
  const { epoch, secret } = entry.membership.current;
  if (current.epoch !== epoch) return current.epoch > epoch;
  const isSame = winningRekeyId === entry.winningRekeyId && current.secret === secret;
  return isSame && String(relays) === String(entry.relays);
}
