import { startTestShell, TEST_ORIGIN } from '../testing/test-shell.ts';
import type { EditTimes } from './board-edits.browser.ts';
import { buildPage } from './build-page.ts';

/** Has edits of somebody else arrive on a board that holds many, by turns with the bare library. */
export async function timeArrivingEdits(onBoard: number, rounds: number, inRound: number): Promise<EditTimes> {
  const program = await startTestShell({ pages: await buildPage('board-edits.browser.ts') });
  try {
    await program.main.load(`${TEST_ORIGIN}/j/`);
    return await program.evaluate<EditTimes>(`timeEdits(${onBoard}, ${rounds}, ${inRound})`);
  } finally {
    await program.close();
  }
}
