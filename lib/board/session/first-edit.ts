import { readEvent } from '../../nostr/event.ts';
import { verifyPersonCredential } from '../keys/person-credential.ts';
import type { BoardCounters, BoardRow } from '../store/board-rows.ts';
import type { BoardRows } from '../store/rows.ts';

/**
 * Checks the first edit of this device on a board that is here already. A board that the person joined or restored has room for it; on any
 * other, an earlier edit has been lost, and this one would take its place. Needs the stores `docState` and `device`.
 */
export async function assertFirstEdit(
  rows: BoardRows,
  board: BoardRow,
  { currentEpoch, receiverGeneration }: BoardCounters,
  device: string,
): Promise<void> {
  const { boardId, receiverAnchor: anchor } = board;
  const isHere = anchor?.generation === receiverGeneration && (await rows.get('docState'))?.throughSeq === 0;
  const isJoined = board.joinPhase === 'ready' && Boolean(board.joinProof?.initialWelcomeId);
  const isRestored =
    board.restored === true &&
    board.creationPhase === 'ready' &&
    !board.joinPhase &&
    !board.localOnly &&
    board.device === device &&
    anchor?.boardId === boardId &&
    anchor.currentEpoch === currentEpoch &&
    (await isApproved(rows, board.creator, device));
  if (!isHere || !(isJoined || isRestored)) throw new Error('board already exists before first local update');
}

async function isApproved({ device: kept }: BoardRows, person: string | undefined, device: string): Promise<boolean> {
  const key = await kept.get('identity:key:device');
  const credential = readEvent((await kept.get(`identity:credential:${person}:${device}`))?.credential);
  if (!person || !credential || key?.pubkey !== device) return false;
  const checked = verifyPersonCredential(credential, { identity: person, now: credential.created_at });
  return checked.ok && checked.device === device;
}
