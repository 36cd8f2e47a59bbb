import type { Clock } from '../flow/clock.ts';

/** Half a picture on a usual screen. */
const SLICE_MS = 8;

/** Runs work in the order in which it comes: at once while there is little, else in slices between which the page can answer. */
export function createSlices(clock: Clock): (work: () => void) => void {
  let waiting: (() => void)[] = [];
  let done = 0;
  let sliceEnd = 0;
  let running = false;

  function begin(): void {
    running = true;
    sliceEnd = clock.nowMs() + SLICE_MS;
    nextTask(next);
  }

  function next(): void {
    if (done === waiting.length) {
      waiting = [];
      done = 0;
      running = false;
      return;
    }
    begin(); // before the work: one piece that throws does not stop the others
    while (done < waiting.length && clock.nowMs() < sliceEnd) waiting[done++]?.();
  }

  return (work) => {
    if (!running) begin();
    if (done === waiting.length && clock.nowMs() < sliceEnd) work();
    else waiting.push(work);
  };
}

/** Timers would do, but in a hidden page they wait a second each. */
function nextTask(run: () => void): void {
  const { port1, port2 } = new MessageChannel();
  port1.onmessage = () => {
    port1.close();
    run();
  };
  port2.postMessage(null);
}
