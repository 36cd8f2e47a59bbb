import type { StateVector } from '../encoding/state-vector.ts';
import type { BoardTurn } from '../ports.ts';
import type { BoardAnchor } from '../record/anchor.ts';
import { readCurrentRecord } from '../record/installed-record.ts';
import type { BoardActivity } from '../session/activity.ts';
import { WriterFenceError } from '../session/errors.ts';
import type { ClosingCut, RecordsRow } from '../store/epoch-rows.ts';
import { installedEpochs } from '../store/installed-epochs.ts';

/** The rules for a snapshot that this device may take, and how far it may go. */
export type SnapshotPolicy = {
  readonly keeper: string;
  readonly anchor: BoardAnchor;
  /** The cuts of the epochs that have ended, by rising epoch. */
  readonly cuts: readonly ClosingCut[];
};

/** Needs the stores of `inspectBoardActivity`. */
export async function readSnapshotPolicy(
  { rows }: Pick<BoardTurn, 'rows'>,
  { epoch, boardId }: Pick<BoardActivity, 'epoch' | 'boardId'>,
): Promise<SnapshotPolicy> {
  const [board, epochs, records] = await Promise.all([rows.get('boards'), rows.all('epochs'), rows.all('records')]);
  const anchor = board?.receiverAnchor;
  const current = epochs.find((each) => each.epoch === epoch);
  const held = records.find((each) => each.epoch === epoch);
  const record = current && held && readCurrentRecord(held, current);
  if (!anchor || !record) throw new WriterFenceError();
  const { authority, created, firstHeldEpoch, currentEpoch } = anchor;
  const installed = installedEpochs(epochs, anchor);
  return {
    keeper: record.body.keeper,
    anchor: {
      boardId,
      authority,
      created,
      firstHeldEpoch,
      currentEpoch,
      epochs: installed.map(({ keys, winnerId, rekeyCreatedAt }) => ({ keys, winnerId, rekeyCreatedAt })),
    },
    cuts: mergeHeldClosings(records),
  };
}

/** Merges the cuts of all records. Throws when they disagree: then there is no telling which edits count. */
export function mergeHeldClosings(records: readonly RecordsRow[]): readonly ClosingCut[] {
  const cuts = new Map<number, ClosingCut>();
  for (const { view } of records) {
    for (const cut of [...(view.priorClosings ?? []), ...(view.closing ? [view.closing] : [])]) {
      const known = cuts.get(cut.epoch) ?? cut;
      if (JSON.stringify([known.keep, known.sv]) !== JSON.stringify([cut.keep, cut.sv])) throw new WriterFenceError();
      cuts.set(cut.epoch, cut);
    }
  }
  return [...cuts.values()].sort((a, b) => a.epoch - b.epoch);
}

export const vectorOf = ({ sv }: ClosingCut): StateVector => new Map(sv);
