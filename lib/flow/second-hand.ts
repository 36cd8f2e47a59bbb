import { type Clock, every, nowSeconds } from './clock.ts';
import { createListeners } from './listeners.ts';

/** The time of day, for whatever shows how it passes or waits for a moment of it. */
export interface SecondHand {
  /** Whole seconds. */
  readonly now: number;
  /** Told the time every second. One timer serves everybody, and rests while nobody listens. */
  listen(run: (now: number) => void): () => void;
}

export function createSecondHand(clock: Clock): SecondHand {
  const listeners = createListeners<[now: number]>('second hand');
  let stop: (() => void) | null = null;
  return {
    get now() {
      return nowSeconds(clock);
    },
    listen(run) {
      const leave = listeners.add(run);
      stop ??= every(clock, 1000, () => listeners.tell(nowSeconds(clock)));
      return () => {
        leave();
        if (listeners.size > 0) return;
        stop?.();
        stop = null;
      };
    },
  };
}
