import { isWholeNumber } from '../../check.ts';

/** The time from which on the edits of an epoch are read, in seconds. */
type TailWindow = { readonly epoch: number; readonly since: number };

/** Clocks differ, and an edit may have waited on its device. */
const MARGIN_SECONDS = 24 * 60 * 60;

/** Which edits may be missing from a snapshot: the latest of its epoch, and the last of the one before. */
export function snapshotTailWindows(
  { epoch, createdAt }: { readonly epoch: number; readonly createdAt: number },
  previous?: { readonly epoch: number; readonly rekeyCreatedAt: number },
): readonly TailWindow[] {
  if (!isCount(epoch) || !isCount(createdAt)) throw new Error('Invalid snapshot tail context');
  const own = { epoch, since: Math.max(0, createdAt - MARGIN_SECONDS) };
  if (!previous) return [own];
  const { epoch: before, rekeyCreatedAt } = previous;
  if (epoch === 0 || before !== epoch - 1 || !isCount(rekeyCreatedAt)) {
    throw new Error('Invalid previous epoch tail context');
  }
  return [own, { epoch: before, since: Math.max(0, rekeyCreatedAt - MARGIN_SECONDS) }];
}

const isCount = (value: unknown) => isWholeNumber(value) && value >= 0;
