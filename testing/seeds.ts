/** So many histories show most faults. */
const USUAL = 60;

/**
 * How many histories of its own making a test plays. One whose histories take long plays fewer than usual. For a longer look, every test
 * plays as many as `HISTORIES` says: `HISTORIES=5000 npx vitest run PATH`
 */
export const historyCount = (usual = USUAL): number => Number(process.env.HISTORIES ?? usual);

/** The seeds of these histories: the same seed always gives the same one. */
export const seeds = (first = '0', usual = USUAL): readonly number[] =>
  Array.from({ length: historyCount(usual) }, (_, index) => Number(first) + index);
