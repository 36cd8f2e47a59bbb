import type { Clock } from '../flow/clock.ts';

/** Work that waits for its turn. Another thread may do a part of it meanwhile. */
export type Waiting = {
  /** Keeps this work, and all work behind it, from beginning. Returns false when it has already begun. */
  hold(): boolean;
  release(): void;
};

/** Runs work at once while there is little to do, otherwise later and in order. `meanwhile` is called for work that has to wait. */
export type InSlices = (work: () => void, meanwhile?: (waiting: Waiting) => void) => void;

type Piece = { readonly work: () => void; state: 'waiting' | 'held' | 'begun' };

/** Half the time of one frame on a usual screen. */
const SLICE_MS = 8;

/** Divides long work into slices, so that the page can respond between them. */
export function createSlices(clock: Pick<Clock, 'steadyMs'>): InSlices {
  let pieces: Piece[] = [];
  let at = 0;
  let sliceEnd = 0;
  let running = false;

  const canGoOn = () => pieces[at]?.state === 'waiting';

  function begin(): void {
    running = true;
    sliceEnd = clock.steadyMs() + SLICE_MS;
    nextTask(next);
  }

  function next(): void {
    if (at === pieces.length) {
      pieces = [];
      at = 0;
    }
    if (!canGoOn()) {
      running = false; // until there is new work, or the first piece is released
      return;
    }
    begin(); // set before the work, so that a piece that throws does not stop the others
    while (canGoOn() && clock.steadyMs() < sliceEnd) {
      const piece = pieces[at++] as Piece;
      piece.state = 'begun';
      piece.work();
    }
  }

  return (work, meanwhile) => {
    if (!running) begin();
    if (at === pieces.length && clock.steadyMs() < sliceEnd) {
      work();
      return;
    }
    const piece: Piece = { work, state: 'waiting' };
    pieces.push(piece);
    meanwhile?.({
      hold() {
        if (piece.state === 'waiting') piece.state = 'held';
        return piece.state === 'held';
      },
      release() {
        piece.state = 'waiting';
        if (!running) begin();
      },
    });
  };
}

/** Uses no timer, because timers wait a second each in a hidden page. */
export function nextTask(run: () => void): void {
  const { port1, port2 } = new MessageChannel();
  port1.onmessage = () => {
    port1.close();
    run();
  };
  port2.postMessage(null);
}
