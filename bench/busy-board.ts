import { startTestShell, TEST_ORIGIN } from '../testing/test-shell.ts';
import { buildPage } from './build-page.ts';

/** Pictures in a second. */
export type PanningPace = { readonly board: number; readonly empty: number };

/** Somebody moves across a board of so many cards, by turns with an empty page. */
export async function timePanning(cards: number, rounds: number, seconds: number): Promise<readonly PanningPace[]> {
  const program = await startTestShell({ pages: await buildPage('busy-board.browser.ts') });
  const pan = (count: number) => program.evaluate<number>(`pan(${count}, ${seconds})`);
  const paces: PanningPace[] = [];
  try {
    await program.main.load(`${TEST_ORIGIN}/j/`);
    for (let round = 0; round < rounds; round++) paces.push({ board: await pan(cards), empty: await pan(0) });
    return paces;
  } finally {
    await program.close();
  }
}
