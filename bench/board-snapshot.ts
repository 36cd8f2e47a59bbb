import { startTestShell, TEST_ORIGIN } from '../testing/test-shell.ts';
import type { SnapshotReader } from './board-snapshot.browser.ts';
import { buildPage } from './build-page.ts';
import type { Reading } from './timed-reading.ts';

const READERS: readonly SnapshotReader[] = ['quendle', 'bare'];

/** Reads the snapshot of a board in the worker, by turns with the bare library, which only applies the same state in one. */
export async function timeSnapshots(
  edits: number,
  runs: number,
): Promise<Readonly<Record<SnapshotReader, readonly Reading[]>>> {
  const program = await startTestShell({ pages: await buildPage('board-snapshot.browser.ts') });
  const times: Record<SnapshotReader, Reading[]> = { quendle: [], bare: [] };
  try {
    await program.main.load(`${TEST_ORIGIN}/j/`);
    await program.evaluate(`prepare(${edits})`);
    // the first ones find code that has never run
    for (let run = 0; run <= runs; run++) {
      for (const name of READERS) {
        const reading = await program.evaluate<Reading>(`read(${JSON.stringify(name)})`);
        if (run > 0) times[name].push(reading);
      }
    }
    return times;
  } finally {
    await program.close();
  }
}
