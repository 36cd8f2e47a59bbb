import type { EpochRow } from '../store/epoch-rows.ts';
import { type FindRekey, type FollowNeeds, type FollowResult, followRekey, held } from './follow.ts';
import { readJournal } from './journal.ts';
import { chooseRekeyWinner, rekeyEpoch } from './winner.ts';

/**
 * Looks whether all others have followed another rekey into the present epoch than this device. What it has written there goes with it, under
 * the key that won.
 */
export const switchToWinningRekey = (needs: FollowNeeds): Promise<FollowResult> => followRekey(needs, findRival);

const findRival: FindRekey = async (turn, { source, owner, epochs, anchor }) => {
  const rivals = (await readJournal(turn, owner))?.rekeys.filter((event) => rekeyEpoch(event) <= anchor.currentEpoch);
  if (!rivals?.length) return { status: 'current' };
  if (rivals.some((event) => rekeyEpoch(event) === anchor.firstHeldEpoch)) return held('fork-at-checkpoint');
  if (rivals.some((event) => rekeyEpoch(event) < anchor.currentEpoch)) return held('deep-loss');
  const [parent, { winnerId = '' }] = epochs.slice(-2) as [EpochRow, EpochRow];
  const choice = chooseRekeyWinner({ candidates: rivals, source, parent: parent.keys, installedWinnerId: winnerId });
  if (choice.status === 'winner') return { event: choice.event, parent, replaced: winnerId };
  return choice.status === 'none' ? { status: 'current' } : held(choice.status);
};
