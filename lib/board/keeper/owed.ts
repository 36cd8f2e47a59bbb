import type { BoardRows } from '../store/rows.ts';
import type { StoreName } from '../store/schema.ts';
import { readMembershipRow } from './membership-change.ts';
import { isOnItsWay, readMove } from './move-journal.ts';

export const OWED_STORES = ['counters', 'device', 'keeperRekeys'] as const satisfies readonly StoreName[];

/**
 * Whether something that the keeper has decided for all members is not done yet. Only an open board goes on with it: a member who was
 * removed reads and writes until then.
 */
export async function owesKeeperChange(rows: BoardRows, boardId: string): Promise<boolean> {
  const counters = await rows.get('counters');
  if (!counters) return false;
  const { keeperRekeyHold, closeRequested, currentEpoch } = counters;
  if (keeperRekeyHold || closeRequested) return true;
  const changes = [await readMove(rows, boardId), await readMembershipRow(rows, boardId)];
  if (changes.some((change) => change && isOnItsWay(change, currentEpoch))) return true;
  // the board has its new key here, and some relays may still lack it, or open the old link
  return (await rows.all('keeperRekeys')).some(
    ({ phase, finishedAt }) => phase === 'adopted' && finishedAt === undefined,
  );
}
