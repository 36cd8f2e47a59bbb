/** The distance from its edge at which a list scrolls under a held card. */
const EDGE_PX = 56;
const FASTEST_PX_A_SECOND = 900;

/** How fast to scroll, in pixels a second: faster towards the edges, and back at the start. */
export function edgeSpeed(at: number, start: number, end: number): number {
  if (at < start || at > end) return 0;
  const nearness = (distance: number) => Math.max(0, Math.min(1, (EDGE_PX - distance) / EDGE_PX));
  return (nearness(end - at) - nearness(at - start)) * FASTEST_PX_A_SECOND;
}

/** How many of the cards of a column have their middle at this height or above it. Asks only for the few that tell. */
export function indexAt(count: number, middleOf: (index: number) => number, height: number): number {
  let [first, end] = [0, count];
  while (first < end) {
    const index = (first + end) >> 1;
    if (middleOf(index) <= height) first = index + 1;
    else end = index;
  }
  return first;
}

/** Tells once that the same thing has been pointed at for so long. */
export function createDwell(milliseconds: number): (on: string | null, now: number) => boolean {
  let dwell: { readonly on: string; readonly since: number; isTold: boolean } | null = null;
  return (on, now) => {
    if (on === null) dwell = null;
    else if (dwell?.on !== on) dwell = { on, since: now, isTold: false };
    if (!dwell || dwell.isTold || now - dwell.since < milliseconds) return false;
    dwell.isTold = true;
    return true;
  };
}
