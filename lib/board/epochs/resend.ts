import { MAX_PART_BYTES } from '../encoding/kinds.ts';
import type { StateVector } from '../encoding/state-vector.ts';
import { mergeEdits, type OwnEditRow } from '../send/batches.ts';
import type { OutboxEntry } from '../store/sent-rows.ts';

export type ResendPlan = {
  /** All of this device, in the order in which they were made. */
  readonly edits: readonly OwnEditRow[];
  /** What the document held when the device came into the epoch that it leaves. */
  readonly entered: StateVector;
  /** How far the document has come. */
  readonly state: StateVector;
  /** Client ids that the records name: the keeper's record decides how far they count. */
  readonly cut: ReadonlySet<number>;
  /** Edits that wait to be sent in any case, as numbered in `docUpdates`. */
  readonly unsent: ReadonlySet<number>;
};

export type Resend = Pick<OutboxEntry, 'docSeq' | 'bytes' | 'k' | 'hi'>;

/** Others take edits under so many client ids of a device in one epoch, and new ones must find room. */
const MOST_COUNTERS = 16;

/**
 * What a device wrote in an epoch that it leaves, for those who never had the key to that. Small pieces, so that nothing new has to wait for
 * long behind them.
 */
export function planOwnResendCut({ edits, entered, state, cut, unsent }: ResendPlan): readonly Resend[] {
  const isLeft = ({ clientId, end, seq, foldedInto }: OwnEditRow) =>
    foldedInto === undefined &&
    !cut.has(clientId) &&
    !unsent.has(seq) &&
    end > (entered.get(clientId) ?? 0) &&
    end <= (state.get(clientId) ?? 0);
  const left = edits.filter(isLeft);
  const counters = [...new Set(left.map(({ k }) => k))].sort((a, b) => a - b).slice(-MOST_COUNTERS);
  return counters.flatMap((k) => {
    const plan: Resend[] = [];
    for (let rest = left.filter((edit) => edit.k === k); rest.length > 0; ) {
      const { edits: merged, bytes } = mergeEdits(rest, MAX_PART_BYTES);
      const last = merged.at(-1) as OwnEditRow;
      plan.push({ docSeq: last.seq, bytes, k, hi: last.end });
      rest = rest.slice(merged.length);
    }
    return plan;
  });
}
