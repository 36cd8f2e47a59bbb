import { startTestShell, TEST_ORIGIN } from '../testing/test-shell.ts';
import { buildPage } from './build-page.ts';

/** In milliseconds. */
export type PickerTimes = {
  readonly bare: number;
  readonly opened: number;
  readonly longestBusy: number;
  readonly keystrokes: readonly number[];
};

/** The first opening of the picker beside that of an empty popover, and what each letter of a search costs. */
export async function timePicker(runs: number): Promise<readonly PickerTimes[]> {
  const pages = await buildPage('picker.browser.ts');
  const times: PickerTimes[] = [];
  for (let run = 0; run < runs; run++) {
    const program = await startTestShell({ pages });
    try {
      await program.main.load(`${TEST_ORIGIN}/j/`);
      times.push(await program.evaluate<PickerTimes>('usePicker()'));
    } finally {
      await program.close();
    }
  }
  return times;
}
