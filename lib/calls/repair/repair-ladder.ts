import type { TrackRole } from '../../room/wire/roster-entry.ts';
import type { SlotSample } from './slot-health.ts';

export type RepairStep =
  /** Tells the far side which tracks do not arrive. */
  | { readonly do: 'report'; readonly dead: readonly TrackRole[] }
  /** Looks for another path for the same connection. */
  | { readonly do: 'restart' }
  /** Opens the next connection. */
  | { readonly do: 'rebuild' }
  | { readonly do: 'give-up' };

/** A connection may be open without carrying media. This repairs it with stronger and stronger measures. */
export type RepairLadder = {
  observe(sample: SlotSample): RepairStep | null;
  /** Call this when another connection was opened for a different reason. */
  reset(): void;
};

/** How long each measure gets to work. Relays take longer to answer. */
const PATIENCE_MS = {
  direct: { restart: 8000, rebuild: 12_000 },
  relayed: { restart: 12_000, rebuild: 20_000 },
};
const REPORT_AGAIN_MS = 10_000;

export function createRepairLadder(isRelayed: () => boolean): RepairLadder {
  let tried: 'nothing' | 'restart' | 'rebuild' = 'nothing';
  let triedAt = 0;
  let reported = { roles: '', at: Number.NEGATIVE_INFINITY };

  function attempt(step: 'restart' | 'rebuild', at: number): RepairStep {
    tried = step;
    triedAt = at;
    return { do: step };
  }

  function report({ at, dead, progressed }: SlotSample): RepairStep | null {
    const roles = dead.join();
    if (!progressed || !roles || (roles === reported.roles && at < reported.at + REPORT_AGAIN_MS)) return null;
    reported = { roles, at };
    return { do: 'report', dead };
  }

  return {
    observe(sample) {
      const { at, isSilent, progressed } = sample;
      if (!isSilent) {
        if (progressed) tried = 'nothing';
        return report(sample);
      }
      if (tried === 'nothing') return attempt('restart', at);
      if (at < triedAt + PATIENCE_MS[isRelayed() ? 'relayed' : 'direct'][tried]) return null;
      return tried === 'restart' ? attempt('rebuild', at) : { do: 'give-up' };
    },
    reset() {
      tried = 'nothing';
    },
  };
}
