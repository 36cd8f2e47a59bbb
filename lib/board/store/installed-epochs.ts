import { isHexKey } from '../../check.ts';
import type { ReceiverAnchor } from './board-rows.ts';
import type { EpochRow } from './epoch-rows.ts';

/** A board has one room id for good: that of its first epoch, which those who joined later never had. */
export function boardRoomId(anchor: ReceiverAnchor, epochs: readonly EpochRow[]): string {
  const first = epochs.find((each) => each.epoch === 0)?.keys.id;
  if (anchor.roomId !== undefined) {
    const isSame = isHexKey(anchor.roomId) && (first === undefined || first === anchor.roomId);
    if (!isSame) throw new Error('Board room id is inconsistent');
    return anchor.roomId;
  }
  if (anchor.firstHeldEpoch !== 0 || !isHexKey(first)) throw new Error('Board room id is unavailable');
  return first;
}

/** From the first that this device holds to the present one. Throws when one is missing, or stems from another state of the board. */
export function installedEpochs(
  epochs: readonly EpochRow[],
  { firstHeldEpoch, currentEpoch, generation }: ReceiverAnchor,
): readonly EpochRow[] {
  const isWhole =
    epochs.length === currentEpoch - firstHeldEpoch + 1 &&
    epochs.every((each, at) => each.epoch === firstHeldEpoch + at && each.generation === generation);
  if (!isWhole) throw new Error('Current board record is unavailable');
  return epochs;
}
