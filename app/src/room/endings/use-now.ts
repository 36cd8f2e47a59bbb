import { useLayoutEffect, useState } from 'preact/hooks';
import type { SecondHand } from '../../../../lib/flow/second-hand.ts';

/** Draws the component that asks anew every second. */
export function useNow(seconds: SecondHand): number {
  const [now, setNow] = useState(seconds.now);
  useLayoutEffect(() => seconds.listen(setNow), [seconds]);
  return now;
}
