import { startTestShell, TEST_ORIGIN } from '../testing/test-shell.ts';
import { buildPage } from './build-page.ts';

/** Milliseconds in a stream with as many events as the archive keeps, and in a short one. */
export type ArchiveTimes = { readonly full: readonly number[]; readonly short: readonly number[] };

const TO_READ = 500;
const SHORT = { read: 1000, keep: 500 };

/** Milliseconds until nothing of a conversation is left, and until somebody sees another one who opens it meanwhile. */
export type RemovalTimes = { readonly all: number; readonly other: number };

/**
 * Reads the newest 500 events and keeps one more, by turns in a long conversation and in short ones. Then it removes the long
 * one, as a room that destroys itself does.
 */
export async function timeArchive(
  events: number,
  runs: number,
): Promise<Record<'read' | 'keep', ArchiveTimes> & { readonly removal: RemovalTimes }> {
  const program = await startTestShell({ pages: await buildPage('archive.browser.ts') });
  const run = (call: string) => program.evaluate<number>(call);
  const read = { full: [] as number[], short: [] as number[] };
  const keep = { full: [] as number[], short: [] as number[] };
  try {
    await program.main.load(`${TEST_ORIGIN}/j/`);
    await run(`fill('full', ${events})`);
    await run(`fill('read', ${SHORT.read})`);
    await run(`fill('keep', ${SHORT.keep})`);
    // the first ones find code that has never run
    for (let turn = 0; turn <= runs; turn++) {
      const times = [
        [read.full, await run(`readNewest('full', ${TO_READ})`)],
        [read.short, await run(`readNewest('read', ${TO_READ})`)],
        [keep.full, await run(`keepOne('full', ${events + turn})`)],
        [keep.short, await run(`keepOne('keep', ${SHORT.keep + turn})`)],
      ] as const;
      if (turn > 0) for (const [list, time] of times) list.push(time);
    }
    return { read, keep, removal: await program.evaluate<RemovalTimes>(`removeAll('full', 'read')`) };
  } finally {
    await program.close();
  }
}
