import { type Clock, every, nowSeconds, type Seconds } from './clock.ts';
import { createListeners } from './listeners.ts';

/** The time of day, for screens that show it and for work that waits for a moment of it. */
export interface SecondHand {
  readonly now: Seconds;
  /** Calls the listener every second with the time. All listeners share one timer, which rests while there are none. */
  listen(run: (now: Seconds) => void): () => void;
}

export function createSecondHand(clock: Clock): SecondHand {
  const listeners = createListeners<[now: Seconds]>('second hand');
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
