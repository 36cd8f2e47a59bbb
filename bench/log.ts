import { startTestShell, TEST_ORIGIN } from '../testing/test-shell.ts';
import { buildPage } from './build-page.ts';

/** Milliseconds in a log that holds so many messages, and in one with few. */
export type RedrawTimes = { readonly long: readonly number[]; readonly short: readonly number[] };

const FEW = 500;

/** One more message arrives, by turns in a long log and in a short one. */
export async function timeRedraws(held: number, runs: number): Promise<RedrawTimes> {
  const program = await startTestShell({ pages: await buildPage('log.browser.ts') });
  const redraw = (count: number) => program.evaluate<number>(`redraw(${count})`);
  const times = { long: [] as number[], short: [] as number[] };
  try {
    await program.main.load(`${TEST_ORIGIN}/j/`);
    // the first ones find code that has never run
    for (let turn = 0; turn <= runs; turn++) {
      const [long, short] = [await redraw(held), await redraw(FEW)];
      if (turn === 0) continue;
      times.long.push(long);
      times.short.push(short);
    }
    return times;
  } finally {
    await program.close();
  }
}
