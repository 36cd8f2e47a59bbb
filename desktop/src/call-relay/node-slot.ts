import type { Clock } from '../../../lib/flow/clock.ts';
import type { RelayRunState } from './run-state.ts';
import type { RelayRun, RelayRunNeeds, RelayRunOptions } from './supervisor.ts';

type NodeSlotNeeds = {
  startRun(needs: RelayRunNeeds): RelayRun;
  readonly clock: Clock;
  /** Hears the states of the run in the slot, and of none before it. */
  changed(state: RelayRunState): void;
  exited(): void;
};

/** The place for the one node program that runs on this computer. */
export type NodeSlot = {
  readonly isTaken: boolean;
  /** A run that has failed or is being stopped. Its node holds the ports until its exit was seen. */
  readonly leaving: RelayRun | undefined;
  start(executable: string, options: RelayRunOptions): void;
  /** The run in the slot is over for the caller, who stops what is `leaving`. */
  release(): void;
};

export function createNodeSlot({ startRun, clock, changed, exited }: NodeSlotNeeds): NodeSlot {
  let run: RelayRun | undefined;
  let leaving: RelayRun | undefined;
  return {
    get isTaken() {
      return run !== undefined;
    },
    get leaving() {
      return leaving;
    },
    start(executable, options) {
      const begun: RelayRun = startRun({
        executable,
        options,
        clock,
        changed: (state) => begun === run && changed(state),
      });
      run = begun;
      void begun.exit.then(() => {
        if (leaving === begun) leaving = undefined;
        exited();
      });
    },
    release() {
      if (run) leaving = run;
      run = undefined;
    },
  };
}
