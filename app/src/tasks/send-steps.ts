import type { AssignmentLog, NewStep } from '../../../lib/assignments/assignment-log.ts';
import { messageOf } from '../../../lib/message-of.ts';

export type Sent = {
  /** Each step has reached a relay, or is kept and goes out by itself. The person need not write anything again. */
  readonly isSafe: boolean;
  /** The outcome in words. Empty while a step waits to be sent, which the panel says by itself. */
  readonly said: string;
};

const SAVED = 'Update saved and acknowledged by a relay.';

/** Hands the steps to the log, one after the other. A step that fails does not keep the next one back. */
export async function sendSteps(log: AssignmentLog, steps: readonly NewStep[], isQuiet: boolean): Promise<Sent> {
  let problem: string | null = null;
  for (const step of steps) {
    try {
      await (isQuiet ? sentOrKept(log, step) : log.submit?.(step));
    } catch (error) {
      problem ??= messageOf(error);
    }
  }
  const kept = steps.filter(({ request }) => isKept(log, request));
  return {
    isSafe: problem === null || kept.length === steps.length,
    said: problem ?? (kept.length > 0 ? '' : SAVED),
  };
}

const isKept = (log: AssignmentLog, request: string): boolean =>
  log.snapshot().unsent.some(({ step }) => step.request === request);

/** Chance chooses when a step leaves a quiet room, so the person waits only until it is kept. */
function sentOrKept(log: AssignmentLog, step: NewStep): Promise<unknown> {
  const sent = Promise.resolve(log.submit?.(step));
  const kept = new Promise<void>((resolve) => {
    const look = () => isKept(log, step.request) && resolve();
    const stop = log.onChange(look);
    sent.then(stop, stop);
    look();
  });
  return Promise.race([sent, kept]);
}
