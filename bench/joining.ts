import type { JoiningTime } from './joining.browser.ts';
import { shareLargeBoard } from './shared-board.ts';

/** Somebody joins a board of so many edits, again and again as if for the first time. */
export async function timeJoining(edits: number, runs: number): Promise<readonly JoiningTime[]> {
  const board = await shareLargeBoard(edits, 'joining.browser.ts');
  const times: JoiningTime[] = [];
  try {
    const { evaluate } = await board.startEngine();
    // the first one finds code that has never run
    for (let run = 0; run <= runs; run++) {
      const time = await evaluate<JoiningTime>(`join(${JSON.stringify(board.shared)})`);
      if (run > 0) times.push(time);
    }
    return times;
  } finally {
    await board.close();
  }
}
