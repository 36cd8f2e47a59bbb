import { startTestShell, TEST_ORIGIN } from '../testing/test-shell.ts';
import { buildPage } from './build-page.ts';

/** Pictures in a second. */
export type PanningPace = { readonly board: number; readonly empty: number };

export type BusyView = 'Board' | 'Table';

/** In milliseconds. */
export type ViewTime = { readonly opened: number; readonly changed: number };

/** The table of a board with so many cards, by turns with its columns. */
export async function timeTable(
  cards: number,
  runs: number,
): Promise<Readonly<Record<'table' | 'columns', readonly ViewTime[]>>> {
  const program = await startTestShell({ pages: await buildPage('busy-board.browser.ts') });
  const look = (view: BusyView) => program.evaluate<ViewTime>(`view(${cards}, '${view}')`);
  const times = { table: [] as ViewTime[], columns: [] as ViewTime[] };
  try {
    await program.main.load(`${TEST_ORIGIN}/j/`);
    // the first ones find code that has never run
    for (let run = 0; run <= runs; run++) {
      const [table, columns] = [await look('Table'), await look('Board')];
      if (run === 0) continue;
      times.table.push(table);
      times.columns.push(columns);
    }
    return times;
  } finally {
    await program.close();
  }
}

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

/** From the press on a board in the list of boards to its first cards, in milliseconds: on one with many, by turns with one that has few. Both were open before. */
export async function timeBoardOpenings(
  many: number,
  few: number,
  runs: number,
): Promise<{ readonly many: readonly number[]; readonly few: readonly number[] }> {
  const program = await startTestShell({ pages: await buildPage('busy-board-opening.browser.ts') });
  const times = { many: [] as number[], few: [] as number[] };
  const open = (cards: number) => program.evaluate<number>(`openBoard(${cards})`);
  try {
    await program.main.load(`${TEST_ORIGIN}/j/`);
    for (const cards of [many, few]) await program.evaluate(`make(${cards})`);
    await program.evaluate(`openBoard(${many}, true)`);
    // the first ones find code that has never run
    for (let run = 0; run <= runs; run++) {
      const [long, short] = [await open(many), await open(few)];
      if (run === 0) continue;
      times.many.push(long);
      times.few.push(short);
    }
    return times;
  } finally {
    await program.close();
  }
}
