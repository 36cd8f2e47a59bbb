/*
 * Checks that `prepareSwap` hands the paths to PowerShell as separate arguments, writes the script
 * unchanged and clears the backup folder.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { prepareSwap, SWAP } from './swap-windows.ts';

test('the script that swaps the folders learns of them by its parameters only', async () => {
  const top = mkdtempSync(join(tmpdir(), 'quendle-swap-'));
  onTestFinished(() => rmSync(top, { recursive: true, maxRetries: 5 }));
  // Quotes, a semicolon and `$(...)` could be read as code if the path were pasted into the
  // script.
  const installed = join(top, 'My "Quendle"; $(calc)');
  // With a folder inside, the backup goes only if it is removed recursively.
  mkdirSync(`${installed}.previous/resources`, { recursive: true });
  const staged = join(`${installed}.update-0.1.208.ab`, 'Quendle-win32-x64');
  const { args } = await prepareSwap(installed, join(staged, 'Quendle.exe'), top);
  // The value of a parameter is the argument right after its name.
  const named = (name: string) => args[args.indexOf(name) + 1];
  expect(readFileSync(named('-File') as string, 'utf8')).toBe(SWAP);
  expect(named('-WaitPid')).toBe(String(process.pid));
  expect([named('-Target'), named('-Staged'), named('-Backup')]).toEqual([installed, staged, `${installed}.previous`]);
  // a folder that stood there would be in the way
  expect(existsSync(`${installed}.previous`)).toBe(false);
});
