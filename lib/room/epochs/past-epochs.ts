import type { Seconds } from '../../flow/clock.ts';
import type { ScopeKey } from '../room-keys.ts';

/** An epoch that the room has left. Its secret opens the messages from that time. */
export type PastEpoch = {
  readonly epoch: number;
  readonly secret: Uint8Array;
  readonly leftAt: Seconds;
};

/** Keys that the room has left. Messages under them stay readable. */
export type PastScope = ScopeKey & {
  /** When the rekey was made that ended this epoch. If this device does not know it, the time of the next known one. */
  readonly leftAt: Seconds;
  /** Another key of the same number has replaced this one. Members may have used this one until they learned of that. */
  readonly lost?: true | undefined;
  /** The key is too old to be asked about. It only opens what this device keeps. */
  readonly keptOnly?: true | undefined;
};

/**
 * The newest key that a device has of the room. With `leftAt`, the room has left this one, too, and the device lacks the next:
 * it can only read earlier messages.
 */
export type PresentScope = ScopeKey & Partial<Omit<PastScope, keyof ScopeKey>>;

type EpochOpening = { readonly epoch: number; readonly at: Seconds };

/** The number of earlier epochs that a returning or new device gets. */
export const MOST_PAST_EPOCHS = 16;

/** How far back relays are asked for what was said in a room. A key that it has left is handed on for as long. */
export const ASKED_BACK_SECONDS = 30 * 24 * 60 * 60;

/** Whether an epoch that the room left at that time is still handed on. */
export const isRecent = (leftAt: Seconds, now: Seconds): boolean => leftAt >= now - ASKED_BACK_SECONDS;

/** Whether members have forgotten the epoch before this one. `newest` is the room's highest epoch. */
export const isForgottenBefore = (opened: EpochOpening, newest: number, now: Seconds): boolean =>
  !isRecent(opened.at, now) || opened.epoch <= newest - MOST_PAST_EPOCHS;

/** The epochs to pass on: the newest first, without repeats. The entries may come from storage. */
export function recentPastEpochs(entries: readonly PastEpoch[], now: Seconds): PastEpoch[] {
  const byEpoch = new Map<number, PastEpoch>();
  for (const entry of entries) {
    const isWhole = Number.isSafeInteger(entry.epoch) && entry.epoch >= 0 && Number.isSafeInteger(entry.leftAt);
    if (isWhole && isRecent(entry.leftAt, now) && !byEpoch.has(entry.epoch)) byEpoch.set(entry.epoch, entry);
  }
  return [...byEpoch.values()].sort((a, b) => b.epoch - a.epoch).slice(0, MOST_PAST_EPOCHS);
}

/** The epochs that a device keeps for itself. */
export const keptPastEpochs = (entries: readonly PastEpoch[], now: Seconds): PastEpoch[] =>
  recentPastEpochs(entries, dateOfLastChange(entries, now));

/**
 * The date from which the age of a device's own keys is counted. Its clock may be months ahead for a while, and messages under
 * a key that it has thrown away could never be read again. So the keys only age when the room changes its key.
 */
export const dateOfLastChange = (past: readonly Pick<PastEpoch, 'leftAt'>[], now: Seconds): number =>
  Math.min(now, Math.max(...past.map(({ leftAt }) => leftAt)));
