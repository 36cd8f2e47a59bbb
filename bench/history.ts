import { startTestShell, TEST_ORIGIN } from '../testing/test-shell.ts';
import { buildPage } from './build-page.ts';

export type HistoryTimes = {
  readonly first: number;
  readonly second: number;
  readonly bare: number;
  readonly longest: number;
};

/** Searches what somebody has brought home, among so many messages. */
export async function timeHistorySearch(count: number, runs: number): Promise<readonly HistoryTimes[]> {
  const program = await startTestShell({ pages: await buildPage('history.browser.ts') });
  try {
    await program.main.load(`${TEST_ORIGIN}/j/`);
    const times: HistoryTimes[] = [];
    for (let run = 0; run < runs; run++) times.push(await program.evaluate(`searchHistory(${count})`));
    return times;
  } finally {
    await program.close();
  }
}
