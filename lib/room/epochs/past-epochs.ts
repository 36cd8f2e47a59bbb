import type { ScopeKey } from '../room-keys.ts';

/** An epoch that the room has left. Its secret opens what was said in it. */
export type PastEpoch = {
  readonly epoch: number;
  readonly secret: Uint8Array;
  /** Whole seconds. */
  readonly leftAt: number;
};

/** Keys that the room has left. What was said under them stays readable. */
export type PastScope = ScopeKey & {
  /** When the change was made that ended it; where this device does not know that one, the next that it knows. Whole seconds. */
  readonly leftAt: number;
  /** Another key of the same number counts in its place. Some may have spoken under it until they heard of that. */
  readonly lost?: true | undefined;
};

/**
 * The room's key, as far as a device has it. With `leftAt` the room has left this one, too, and the device lacks the next: it
 * reads what was said before.
 */
export type PresentScope = ScopeKey & Partial<Omit<PastScope, keyof ScopeKey>>;

/** So many are handed to a device that comes back or joins. */
export const MOST_PAST_EPOCHS = 16;

const KEPT_SECONDS = 30 * 24 * 60 * 60;

/** Those worth handing on: the newest first, each once. The entries may come from storage. */
export function recentPastEpochs(entries: readonly PastEpoch[], now: number): PastEpoch[] {
  const byEpoch = new Map<number, PastEpoch>();
  for (const entry of entries) {
    const isWhole = Number.isSafeInteger(entry.epoch) && entry.epoch >= 0 && Number.isSafeInteger(entry.leftAt);
    if (isWhole && entry.leftAt >= now - KEPT_SECONDS && !byEpoch.has(entry.epoch)) byEpoch.set(entry.epoch, entry);
  }
  return [...byEpoch.values()].sort((a, b) => b.epoch - a.epoch).slice(0, MOST_PAST_EPOCHS);
}

/** Those that a device keeps for itself. */
export const keptPastEpochs = (entries: readonly PastEpoch[], now: number): PastEpoch[] =>
  recentPastEpochs(entries, dateOfLastChange(entries, now));

/**
 * The date by which the keys grow old that a device keeps for itself. Its clock may be months ahead for a while, and what was said
 * under a key that it has thrown away nobody reads again. So their time goes on only when the room changes its key.
 */
export const dateOfLastChange = (past: readonly Pick<PastEpoch, 'leftAt'>[], now: number): number =>
  Math.min(now, Math.max(...past.map(({ leftAt }) => leftAt)));
