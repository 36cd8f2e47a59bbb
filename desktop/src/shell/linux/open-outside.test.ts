import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PATIENCE_MS } from '../../../../testing/patience.ts';
import { startDetached } from '../start-detached.ts';
import { openOutside } from './open-outside.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quendle-'));
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true, maxRetries: 5 });
});

async function installXdgOpen(script: string) {
  const program = join(folder, 'xdg-open');
  await writeFile(program, `#!/bin/sh\n${script}\n`);
  await chmod(program, 0o700);
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
}

test('the program hands the address over as one argument, and waits for no browser to end', async () => {
  const said = join(folder, 'said');
  await installXdgOpen(`printf '%s\\n' "$#" "$@" > '${said}'; exec sleep 3`);
  expect(await openOutside('https://example.org/?a=$(id)&b=";c')).toBe(true);
  await expect.poll(() => readFile(said, 'utf8')).toBe('1\nhttps://example.org/?a=$(id)&b=%22;c\n');
});

test('the caller gets false when no program opens the address, and without an address or xdg-open', async () => {
  vi.stubEnv('PATH', folder);
  expect(await openOutside('https://example.org/')).toBe(false);
  await installXdgOpen('exit 3');
  const waitForEnd: typeof startDetached = (command, args) => startDetached(command, args, PATIENCE_MS);
  expect(await openOutside('https://example.org/', waitForEnd)).toBe(false);
  await installXdgOpen('exit 0');
  expect(await openOutside('https://example.org/')).toBe(true);
  expect(await openOutside('--help')).toBe(false);
});
