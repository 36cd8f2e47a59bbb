import type { Off } from './shell/shell.ts';

/** Whether this device is in a call, as the page reports it. */
export interface CallState {
  readonly active: boolean;
  /** Counts the calls of this run, so that an answer given for one call never holds for the next. */
  readonly generation: number;
  set(active: boolean): void;
}

export type CallStateNeeds = {
  keepAwake(): Off;
  /** Closes what a call leaves open outside the page: share frames, boxes and drawings. */
  ended(): void;
};

export function createCallState({ keepAwake, ended }: CallStateNeeds): CallState {
  let sleepAgain: Off | undefined;
  let generation = 0;
  return {
    get active() {
      return sleepAgain !== undefined;
    },
    get generation() {
      return generation;
    },
    set(active) {
      if (active === (sleepAgain !== undefined)) return;
      if (active) {
        generation++;
        sleepAgain = keepAwake();
      } else {
        sleepAgain?.();
        sleepAgain = undefined;
        ended();
      }
    },
  };
}
