export type GrowingWait = {
  readonly firstMs: number;
  readonly longestMs: number;
  /**
   * The random part of each wait, as a share of it in both directions. It keeps devices that began together from going on
   * together.
   */
  readonly spread: number;
};

/** The wait after a number of tries: it doubles each time. `random` returns 0 up to, but not including, 1. */
export function growingWait({ firstMs, longestMs, spread }: GrowingWait, tries: number, random: () => number): number {
  return Math.min(firstMs * 2 ** tries, longestMs) * (1 + (2 * random() - 1) * spread);
}
