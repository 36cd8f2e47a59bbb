import type { Attempt } from '../../flow/attempt.ts';
import type { BoardFeed } from '../receive/feed-types.ts';
import { cutBackBoard } from '../repair/install-cut-back.ts';
import type { RepairNeeds } from '../repair/needs.ts';
import type { ReconcileResult } from '../repair/reconcile.ts';
import { CUT_STORES, type CutResult, recordEpochCut } from './cut.ts';

export type EntryNeeds = RepairNeeds & {
  readonly feed: Pick<BoardFeed, 'catchUp'>;
  /** What became of edits of this device that were built on something that does not count. */
  onRepair?(result: ReconcileResult): void;
};

export type EntryResult =
  | Exclude<CutResult, { readonly status: 'contaminated' | 'unread' }>
  | { readonly status: 'held'; readonly reason: string };

/** Edits come in all the time, and each may be one that does not count. */
const MOST_STEPS = 8;

/** Makes the document what the new epoch begins with, as far as this device can do that by itself. */
export async function finishEntry(attempt: Attempt, needs: EntryNeeds): Promise<EntryResult> {
  const { session, clock, feed, onRepair } = needs;
  let wasRead = false;
  for (let step = 0; step < MOST_STEPS; step++) {
    const found = await attempt.step(() =>
      session.turn(CUT_STORES, (turn) => recordEpochCut(turn, { wasRead, nowMs: clock.nowMs() })),
    );
    if (found.status === 'contaminated') {
      const result = await attempt.step(() => cutBackBoard(needs, found.voided));
      onRepair?.(result);
    } else if (found.status === 'unread') {
      const read = await attempt.step(() => feed.catchUp({ full: true, signal: attempt.signal }));
      if (read.length === 0) return { status: 'held', reason: 'incomplete-query' };
      wasRead = true;
    } else return found;
  }
  return { status: 'held', reason: 'changing' };
}
