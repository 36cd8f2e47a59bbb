/*
 * Puts a shell script in the place of `systemd-inhibit` and reads from a file what it was asked
 * and when it ended.
 */
import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { inhibit } from './inhibit.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quendle-'));
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true, maxRetries: 5 });
});

test('the computer stays awake until the caller lets go, and a system without the program for that is no failure', async () => {
  const program = join(folder, 'systemd-inhibit');
  const said = join(folder, 'said');
  // The loop leaves the last argument, `cat`, in `$last`. That runs until its input ends, so
  // "over" appears only after `letGo`.
  await writeFile(
    program,
    `#!/bin/sh\necho "$1 $2" > '${said}'\nfor last; do :; done\n"$last"\necho over >> '${said}'\n`,
  );
  await chmod(program, 0o700);
  // The script's folder comes first, and the rest of the path still finds `cat`.
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
  const letGo = inhibit('delay', 'A test');
  const says = (text: string) => expect.poll(() => readFile(said, 'utf8')).toBe(text);
  await says('--what=sleep --mode=delay\n');
  letGo();
  await says('--what=sleep --mode=delay\nover\n');

  // Starting the program now fails, and that must not surface as an unhandled error.
  vi.stubEnv('PATH', join(folder, 'empty'));
  inhibit('idle', 'A test')();
});
