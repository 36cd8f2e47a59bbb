import type { Clock } from '../../../lib/flow/clock.ts';
import { createTurns } from '../../../lib/flow/turns.ts';
import { logFailure } from '../log-failure.ts';
import { DEFAULT_SETTINGS, localDay, type RelayHostSettings, type RelaySettingsStore } from './settings.ts';

/** How much the hosted relay may pass on in a day. */
export const DAILY_LIMIT_BYTES = 5_000_000_000;
const SAVE_EVERY_MS = 30_000;

/** Counts the hosted relay's traffic of today, and knows whether it starts with the program. Both are kept from run to run. */
export interface DailyUse {
  load(): Promise<void>;
  startsOnOpen(): boolean;
  /** False when the choice could not be stored. It stays as before then. */
  setStartOnOpen(on: boolean): Promise<boolean>;
  today(): number;
  isUsedUp(): boolean;
  /** Each run of the node begins to count from 0. */
  beginRun(): void;
  count(bytesRelayed: number): void;
  save(): Promise<boolean>;
}

type DailyUseNeeds = { readonly settings: RelaySettingsStore; readonly clock: Clock };

export function createDailyUse({ settings, clock }: DailyUseNeeds): DailyUse {
  let kept = DEFAULT_SETTINGS;
  let loading: Promise<void> | undefined;
  let counted = 0;
  let savedAt = clock.steadyMs();
  const inTurn = createTurns();

  const load = async () => {
    kept = await settings.load();
  };
  const loadOnce = () => {
    loading ??= load();
    return loading;
  };
  const day = () => localDay(clock.nowMs());
  const today = () => (kept.day === day() ? kept.dayBytes : 0);
  const isUsedUp = () => today() >= DAILY_LIMIT_BYTES;

  /** Writes one state after the other, so that an earlier one never replaces a later one. */
  function save(choice: Partial<RelayHostSettings> = {}): Promise<boolean> {
    savedAt = clock.steadyMs();
    return inTurn(async () => {
      try {
        await settings.save({ ...kept, ...choice });
        kept = { ...kept, ...choice };
        return true;
      } catch (error) {
        logFailure('Call relay settings: not written', error);
        return false;
      }
    });
  }

  return {
    load: loadOnce,
    startsOnOpen: () => kept.startOnOpen,
    async setStartOnOpen(startOnOpen) {
      await loadOnce();
      return save({ startOnOpen });
    },
    today,
    isUsedUp,
    beginRun() {
      counted = 0;
    },
    count(bytesRelayed) {
      const more = bytesRelayed - counted;
      counted = bytesRelayed;
      if (more <= 0) return;
      kept = { ...kept, day: day(), dayBytes: today() + more };
      if (isUsedUp() || clock.steadyMs() - savedAt > SAVE_EVERY_MS) void save();
    },
    save: () => save(),
  };
}

/** Milliseconds until just after the computer's next midnight. */
export function untilTomorrow(milliseconds: number): number {
  const tomorrow = new Date(milliseconds);
  tomorrow.setHours(24, 0, 1, 0);
  return Math.max(1000, tomorrow.getTime() - milliseconds);
}
