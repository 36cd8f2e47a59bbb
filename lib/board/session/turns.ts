import type { Owner } from '../../flow/attempt.ts';
import { WriterFenceError } from './errors.ts';

/** Steps on one board, of which one runs at a time. */
export type Turns = {
  /** Refused once the board has closed. One that is `first` waits for the step under way alone. */
  run<T>(step: () => Promise<T>, order?: 'first' | 'last'): Promise<T>;
  /** Resolves when all that was taken has ended. */
  settled(): Promise<void>;
};

export function createTurns(board: Owner): Turns {
  const waiting = { first: [] as (() => Promise<void>)[], last: [] as (() => Promise<void>)[] };
  let working: Promise<void> | undefined;

  async function work(): Promise<void> {
    for (let step = next(); step; step = next()) await step();
    working = undefined;
  }
  const next = () => waiting.first.shift() ?? waiting.last.shift();

  return {
    run: (step, order = 'last') =>
      new Promise((resolve, reject) => {
        if (!board.current()) return reject(new WriterFenceError());
        waiting[order].push(() => step().then(resolve, reject));
        // a step must not begin within the one that asked for it
        working ??= Promise.resolve().then(work);
      }),
    settled: () => working ?? Promise.resolve(),
  };
}
