import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { isRecord } from '../../../../lib/check.ts';
import { writeAtomically } from '../../atomic-file.ts';
import { FIRST_PREFERENCES } from './flags.ts';

/** The files in which engines write down the addresses of pages. Ours is told not to, but a profile may be older than that. */
const ADDRESSES = [
  ...['Favicons', 'History', 'Network Action Predictor', 'Shortcuts', 'Top Sites'].flatMap((name) => [
    name,
    `${name}-journal`,
  ]),
  'Sessions',
  'Sessions_Encrypted',
  'Visited Links',
  'segmentation_platform',
];

/** Makes the engine's folder what this version expects. Gives the place for what the engine says when it crashes. */
export async function prepareProfile(folder: string): Promise<string> {
  const profile = join(folder, 'Default');
  await mkdir(profile, { recursive: true, mode: 0o700 });
  const [crashes] = await Promise.all([
    refuseCrashDumps(folder),
    mergePreferences(join(profile, 'Preferences')),
    ...ADDRESSES.map((name) => rm(join(profile, name), { recursive: true, force: true })),
  ]);
  return crashes;
}

async function mergePreferences(file: string): Promise<void> {
  const kept = await readPreferences(file);
  const wanted = merge(kept, FIRST_PREFERENCES);
  if (!isDeepStrictEqual(kept, wanted)) await writeAtomically(file, JSON.stringify(wanted));
}

async function readPreferences(file: string): Promise<unknown> {
  try {
    return JSON.parse(await readFile(file, 'utf8'));
  } catch {
    return {}; // the engine, too, replaces preferences that it cannot read
  }
}

function merge(kept: unknown, wanted: unknown): unknown {
  if (!isRecord(wanted)) return wanted;
  const merged = Object.entries(wanted).map(([name, value]) => [name, merge(isRecord(kept) ? kept[name] : {}, value)]);
  return { ...(isRecord(kept) && kept), ...Object.fromEntries(merged) };
}

/**
 * When a page crashes, the engine writes its memory to the disk, keys and all, and no flag stops that. So it gets a place
 * for it that it cannot use: where it wants a folder stands a file.
 */
async function refuseCrashDumps(folder: string): Promise<string> {
  const place = join(folder, 'Crash Reports');
  await mkdir(place, { recursive: true, mode: 0o700 });
  await writeFile(join(place, 'pending'), '');
  return place;
}
