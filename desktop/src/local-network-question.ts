import type { Clock } from '../../lib/flow/clock.ts';
import type { Question } from './shell/shell.ts';

export type LocalNetworkNeeds = {
  readonly clock: Pick<Clock, 'steadyMs'>;
  /** Asks the person. Gives the number of the button that they press. */
  ask(question: Question): Promise<number>;
};

const QUESTION: Question = {
  message: 'Allow connections on your local network?',
  detail: 'This lets Quendle connect to relays and services on this network.',
  buttons: ['Not now', 'Allow'],
};

/** How long the program asks no more after the first "Not now" and the second. The third holds until it starts anew. */
const PAUSES_MS = [60_000, 600_000];

/** A room whose relay stands in the local network dials it again and again: that must not bring the question every time. */
export function createLocalNetworkQuestion({ clock, ask }: LocalNetworkNeeds): () => Promise<boolean> {
  let refusals = 0;
  let nextAt = Number.NEGATIVE_INFINITY;

  return async () => {
    if (clock.steadyMs() < nextAt) return false;
    if ((await ask(QUESTION)) === 1) return true;
    nextAt = clock.steadyMs() + (PAUSES_MS[refusals] ?? Number.POSITIVE_INFINITY);
    refusals += 1;
    return false;
  };
}
