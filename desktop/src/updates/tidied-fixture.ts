import { existsSync, mkdirSync, utimesSync } from 'node:fs';
import { expect } from 'vitest';
import type { Updater } from './updater.ts';

/**
 * Starts an updater, and waits until it looks for no more copies of earlier updates. People wait half a minute for the first check; the
 * clock of a test passes that at once, while the disk is still busy.
 */
export async function startTidied(updater: Updater, installed: string): Promise<void> {
  const earlier = `${installed}.update-0.1.205.ab`;
  mkdirSync(earlier);
  utimesSync(earlier, 0, 0);
  updater.start();
  await expect.poll(() => existsSync(earlier)).toBe(false);
}
