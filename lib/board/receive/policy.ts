import { isWholeNumber } from '../../check.ts';
import type { ClockRanges } from '../document/update-shape.ts';
import { devicePrefix } from '../encoding/client-ids.ts';
import type { BoardCounters } from '../store/board-rows.ts';
import type { RecordsView } from '../store/epoch-rows.ts';
import type { Clocks } from '../store/plain.ts';

/** Whether an edit counts, by the records of the board that this device knows. */
type PolicyVerdict =
  | { readonly kind: 'ready' }
  | {
      readonly kind: 'wait';
      readonly reason: 'missing-record' | 'missing-closing-record' | 'quarantined' | 'multipart';
    }
  /** The edit came after its epoch had been closed. */
  | { readonly kind: 'judge'; readonly reason: 'frozen-cut' | 'later-cut' };

/**
 * Whether edits of the device wait for the new key. The keeper has planned how far the edits of those count who do not go on, and others
 * compare their boards with that plan: nothing more of them comes into the document until the new key is in place.
 */
export const isHeldBack = ({ keeperRekeyHold }: Pick<BoardCounters, 'keeperRekeyHold'>, device: string): boolean =>
  keeperRekeyHold?.keep?.includes(devicePrefix(device)) === false;

/** Judges an edit by the board's records. `ranges` are missing as long as parts of the edit are. */
export function judgeUpdatePolicy(
  epoch: number,
  participant: string,
  device: string,
  { ranges }: { readonly ranges?: ClockRanges },
  { firstHeldEpoch, current, closing, priorClosings = [], laterClosings = [] }: RecordsView,
): PolicyVerdict {
  const isHeld = isWholeNumber(firstHeldEpoch) && firstHeldEpoch >= 0 && epoch >= firstHeldEpoch;
  if (!isHeld || current?.epoch !== epoch) return { kind: 'wait', reason: 'missing-record' };
  const priorEpochs = priorClosings.map((cut) => cut.epoch);
  for (let before = Math.max(0, firstHeldEpoch - 1); before < epoch; before++) {
    if (!priorEpochs.includes(before)) return { kind: 'wait', reason: 'missing-closing-record' };
  }
  if (current.mode === 'approve' && !current.members.includes(participant)) {
    return { kind: 'wait', reason: 'quarantined' };
  }
  if (!ranges) return { kind: 'wait', reason: 'multipart' };
  // a removed member still has the keys of all earlier epochs
  const closings = [...(closing?.epoch === epoch ? [closing] : []), ...laterClosings];
  const deciding = closings.find(({ keep }) => !keep.includes(devicePrefix(device)));
  if (deciding) {
    const cut = new Map(deciding.sv);
    if (anyBeyond(ranges, (client) => cut.get(client) ?? 0)) return { kind: 'judge', reason: 'frozen-cut' };
  }
  const isCutOff = priorClosings.some((prior) => {
    if (prior.epoch < firstHeldEpoch - 1 || prior.epoch >= epoch) return false;
    const cut = new Map(prior.sv);
    return anyBeyond(ranges, (client) => cut.get(client) ?? Number.POSITIVE_INFINITY);
  });
  return isCutOff ? { kind: 'judge', reason: 'later-cut' } : { kind: 'ready' };
}

const anyBeyond = (ranges: ClockRanges, cutOf: (client: number) => number): boolean =>
  [...ranges].some(([client, { end }]) => end > cutOf(client));

/** The clock of each client id from which on nothing counts: the lowest that a closed epoch or a voided edit has set. */
export function voidedClocks(
  { closing, priorClosings = [], laterClosings = [] }: Partial<RecordsView>,
  voided: readonly { readonly clientId: number; readonly from: number }[],
): ReadonlyMap<number, number> {
  const cuts: Clocks = [...priorClosings, ...(closing ? [closing] : []), ...laterClosings].flatMap(({ sv }) => sv);
  const lowest = new Map<number, number>();
  for (const [client, clock] of [...cuts, ...voided.map(({ clientId, from }) => [clientId, from] as const)]) {
    lowest.set(client, Math.min(clock, lowest.get(client) ?? clock));
  }
  return lowest;
}
