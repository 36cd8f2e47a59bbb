import { type Clock, pause } from '../../flow/clock.ts';

/** The page must not stand still for longer. */
const MOST_MS_AT_ONCE = 12;

/** For long work in small pieces: lets the page do other things between two of them when it has been a while. */
export function createRest(clock: Clock): () => Promise<void> | undefined {
  let since = clock.steadyMs();
  return () => {
    if (clock.steadyMs() - since < MOST_MS_AT_ONCE) return undefined;
    return pause(clock, 0).then(() => {
      since = clock.steadyMs();
    });
  };
}
