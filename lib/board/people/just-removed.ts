import type { KeeperIntent } from '../keeper/intent.ts';
import type { KeeperRow } from '../store/keeper-rows.ts';
import type { BoardRows } from '../store/rows.ts';

/** What a device begins with that has taken up the keeping of a board from the person's saved list. */
export type KeeperRecovery = {
  readonly epoch: number;
  /** The list in which the board stood. */
  readonly manifestId: string;
  /** The people removed by the change of key that began this epoch. */
  readonly removed: readonly string[];
};

/**
 * The people whom the present key has removed. Until the next one, the board's records can't list them again. Null when this device can't
 * tell.
 */
export async function readJustRemoved(
  rows: BoardRows,
  epoch: number,
  keeper: Pick<KeeperRow, 'recovery'> | undefined,
): Promise<readonly string[] | null> {
  const winnerId = (await rows.get('epochs', epoch))?.winnerId;
  if (!winnerId) return null;
  const own = (await rows.get('keeperRekeys', epoch)) as KeeperIntent | undefined;
  if (own?.rekey.id === winnerId) return own.plan.removed;
  const followed = await rows.get('epochTransitions', epoch);
  if (followed) return followed.winner.id === winnerId ? followed.removed : null;
  const recovery = keeper?.recovery as KeeperRecovery | undefined;
  return recovery?.epoch === epoch ? recovery.removed : null;
}
