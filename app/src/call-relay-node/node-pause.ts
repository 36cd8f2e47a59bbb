import { statusOf } from '../../../lib/call-relay-node/request-error.ts';
import type { Clock } from '../../../lib/flow/clock.ts';

/** Some nodes keep no lists of devices. They are asked again after an hour. */
export type NodePause = {
  readonly isOn: boolean;
  /** Gives the HTTP status of the failure. */
  heed(error: unknown): number;
  end(): void;
};

const PAUSE_MS = 3_600_000;
const NOT_FOUND = 404;

export function createNodePause(clock: Clock): NodePause {
  let until = 0;
  return {
    get isOn() {
      return clock.steadyMs() < until;
    },
    heed(error) {
      const status = statusOf(error);
      if (status === NOT_FOUND) until = clock.steadyMs() + PAUSE_MS;
      return status;
    },
    end() {
      until = 0;
    },
  };
}
