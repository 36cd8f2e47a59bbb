/** Runs work once all that was handed in before has ended. The caller gets its result or its failure. */
export type InTurn = <T>(work: () => T | Promise<T>) => Promise<T>;

/** A queue: one piece of work after the other, in the order of the calls. Work that fails does not stop what waits behind it. */
export function createTurns(): InTurn {
  let last: Promise<void> = Promise.resolve();
  return (work) => {
    const turn = last.then(work);
    const ended = () => {};
    // resolves with nothing, so that the queue holds no result in memory
    last = turn.then(ended, ended);
    return turn;
  };
}
