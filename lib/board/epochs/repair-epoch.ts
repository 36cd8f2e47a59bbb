import { runAttempt } from '../../flow/attempt.ts';
import { type EntryResult, finishEntry } from './finish-entry.ts';
import { type ReloadNeeds, type ReloadResult, reloadFromSnapshot } from './reload.ts';

export type RepairResult = EntryResult | Exclude<ReloadResult, { readonly status: 'installed' }>;

/** Brings a board into its epoch that lacks something there. Does nothing for any other. */
export const repairBoardEpoch = async (needs: ReloadNeeds): Promise<RepairResult> => {
  const repaired = await runAttempt(needs.person, async (attempt) => {
    const found = await finishEntry(attempt, needs);
    if (found.status !== 'gapped' && found.status !== 'skipped') return found;
    const reloaded = await reloadFromSnapshot(attempt, needs);
    return reloaded.status === 'installed' ? finishEntry(attempt, needs) : reloaded;
  });
  return repaired ?? { status: 'none' };
};
