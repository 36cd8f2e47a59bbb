export type GrowingWait = {
  readonly firstMs: number;
  readonly longestMs: number;
  /** So much of it is left to chance, in both directions: those who began together shall not go on together. */
  readonly spread: number;
};

/** How long to wait after so many tries: each time twice as long. `random` gives from 0 to below 1. */
export function growingWait({ firstMs, longestMs, spread }: GrowingWait, tries: number, random: () => number): number {
  return Math.min(firstMs * 2 ** tries, longestMs) * (1 + (2 * random() - 1) * spread);
}
