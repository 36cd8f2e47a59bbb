/*
 * Checks on a real folder, new for each test, that a write replaces content and mode together and
 * that a failed one changes nothing.
 */
import { chmod, mkdir, mkdtemp, readdir, readFile, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { writeAtomically } from './atomic-file.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quendle-'));
});
afterEach(() => rm(folder, { recursive: true, maxRetries: 5 }));

test('a write replaces the whole file, which only its owner can read', async () => {
  const path = join(folder, 'settings.json');
  await writeAtomically(path, 'a long first text');
  // Opens the old file to others, so the mode below must come from the file that took its place.
  await chmod(path, 0o644);
  await writeAtomically(path, new Uint8Array([0, 255]));
  expect([...(await readFile(path))]).toEqual([0, 255]);
  expect((await stat(path)).mode & 0o777).toBe(0o600);
  expect(await readdir(folder)).toEqual(['settings.json']);
});

test('a failed write leaves the old file and nothing beside it', async () => {
  const path = join(folder, 'settings.json');
  await writeAtomically(path, 'old');
  await expect(writeAtomically(path, Symbol('no content') as never)).rejects.toThrow();
  expect(await readFile(path, 'utf8')).toBe('old');
  // With a folder in the way the writing itself succeeds, and only the final rename fails.
  const taken = join(folder, 'taken');
  await mkdir(taken);
  await expect(writeAtomically(taken, 'new')).rejects.toThrow();
  expect((await readdir(folder)).sort()).toEqual(['settings.json', 'taken']);
});
