import { startTestShell, TEST_ORIGIN } from '../testing/test-shell.ts';
import { buildPage } from './build-page.ts';

/** In milliseconds. `letters`: what each key costs that is pressed in the search field. */
export type PeopleTimes = { readonly opened: number; readonly letters: readonly number[] };

/** People, for somebody who follows many, and for somebody who follows few. By turns. */
export async function timePeople(many: number, few: number, runs: number) {
  const program = await startTestShell({ pages: await buildPage('people.browser.ts') });
  const times: { readonly many: PeopleTimes; readonly few: PeopleTimes }[] = [];
  const open = (count: number) => program.evaluate<PeopleTimes>(`openPeople(${count})`);
  try {
    await program.main.load(`${TEST_ORIGIN}/j/`);
    // the first one finds code that has never run
    for (let run = 0; run <= runs; run++) times.push({ many: await open(many), few: await open(few) });
    return times.slice(1);
  } finally {
    await program.close();
  }
}
