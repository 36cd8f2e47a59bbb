import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import { startWatched, type WatchedProgram } from './watched-program.ts';

const run = promisify(execFile);
const LOOK_MS = 50;

/** `npm start` on this profile. What its relay and file server keep lies in `folder`. */
export async function startWithNpm(profile: string, folder: string): Promise<WatchedProgram> {
  const command = ['npm', 'start', '--', `--user-data-dir=${profile}`] as const;
  const program = await startWatched(profile, command, { QUENDLE_START_FOLDER: folder });
  return {
    ...program,
    async close() {
      await program.close();
      // the two leave within a second. If they still ran, the next start would be quicker
      while (existsSync(join(folder, 'services-process'))) await pause(LOOK_MS);
    },
  };
}

/** Milliseconds of `npm run` with a script that does nothing. */
export async function timeBareNpm(folder: string): Promise<number> {
  await writeFile(join(folder, 'package.json'), JSON.stringify({ scripts: { nothing: 'true' } }));
  const began = performance.now();
  await run('npm', ['run', 'nothing'], { cwd: folder });
  return performance.now() - began;
}
