import { startTestShell, TEST_ORIGIN } from '../testing/test-shell.ts';
import { buildPage } from './build-page.ts';

/** Milliseconds where much is held, and where little is. */
export type RedrawTimes = { readonly long: readonly number[]; readonly short: readonly number[] };

const FEW = 500;

/** One more message arrives, by turns in a long log and in a short one. */
export const timeRedraws = (held: number, runs: number) => redrawByTurns('log.browser.ts', [held, FEW], runs);

/** A message arrives in one of so many rooms, and the list is drawn anew; by turns with a list without any. */
export const timeListRedraws = (rooms: number, runs: number) => redrawByTurns('room-list.browser.ts', [rooms, 0], runs);

/** Somebody else speaks on a call of so many, by turns with a small one. */
export const timeStageRedraws = (people: number, few: number, runs: number) =>
  redrawByTurns('stage.browser.tsx', [people, few], runs);

/** Somebody adds a card to a board of so many edits, by turns with a small one. */
export const timeCardRedraws = (edits: number, few: number, runs: number) =>
  redrawByTurns('board.browser.ts', [edits, few], runs);

/** One card of so many is changed, by turns on a small board. */
export const timeChangedCards = (cards: number, few: number, runs: number) =>
  redrawByTurns('busy-board.browser.ts', [cards, few], runs);

/** A step of a task arrives in a room with so many, by turns with a room that has few. */
export const timeTaskSteps = (steps: number, few: number, runs: number) =>
  redrawByTurns('tasks.browser.ts', [steps, few], runs);

async function redrawByTurns(page: string, [much, little]: [number, number], runs: number): Promise<RedrawTimes> {
  const program = await startTestShell({ pages: await buildPage(page) });
  const redraw = (count: number) => program.evaluate<number>(`redraw(${count})`);
  const times = { long: [] as number[], short: [] as number[] };
  try {
    await program.main.load(`${TEST_ORIGIN}/j/`);
    // the first ones find code that has never run
    for (let turn = 0; turn <= runs; turn++) {
      const [long, short] = [await redraw(much), await redraw(little)];
      if (turn === 0) continue;
      times.long.push(long);
      times.short.push(short);
    }
    return times;
  } finally {
    await program.close();
  }
}
