import { startTestShell, TEST_ORIGIN } from '../testing/test-shell.ts';
import { buildPage } from './build-page.ts';
import type { FileJob } from './files.browser.ts';
import { memoryOf } from './processes.ts';

export type FileTimes = {
  /** Milliseconds. */
  readonly times: Readonly<Record<FileJob, readonly number[]>>;
  /** By how many megabytes the page grew at most. */
  readonly growth: Readonly<Record<FileJob, number>>;
};

const JOBS: readonly FileJob[] = ['seal', 'open', 'bare'];
const LOOK_EVERY_MS = 100;

/** Seals a large file onto the disk and opens it again, by turns with the engine's bare AES-GCM over the same bytes. */
export async function timeFiles(mebibytes: number, runs: number): Promise<FileTimes> {
  const program = await startTestShell({ pages: await buildPage('files.browser.ts') });
  const run = (job: FileJob) => program.evaluate<number>(`time(${JSON.stringify(job)})`);
  const times: Record<FileJob, number[]> = { seal: [], open: [], bare: [] };
  const growth: Record<FileJob, number> = { seal: 0, open: 0, bare: 0 };
  try {
    await program.main.load(`${TEST_ORIGIN}/j/`);
    await program.evaluate(`writeFilm(${mebibytes})`);
    // apart from the times, because looking holds the page up. This also runs the code for the first time
    for (const job of JOBS) growth[job] = await watchMemory(() => run(job));
    for (let turn = 0; turn < runs; turn++) for (const job of JOBS) times[job].push(await run(job));
    return { times, growth };
  } finally {
    await program.close();
  }
}

async function watchMemory(work: () => Promise<unknown>): Promise<number> {
  const look = () => memoryOf(process.pid, '--type=renderer');
  const before = look();
  let most = before;
  const looking = setInterval(() => {
    most = Math.max(most, look());
  }, LOOK_EVERY_MS);
  await work();
  clearInterval(looking);
  return most - before;
}
