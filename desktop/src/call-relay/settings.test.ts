/*
 * Checks the settings store against real files in a temporary folder that is made anew for each
 * test. It covers the round trip and the fallback to the defaults.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createRelaySettings, DEFAULT_SETTINGS } from './settings.ts';

const SAVED = { v: 1, startOnOpen: true, day: '2026-01-05', dayBytes: 12 } as const;

let profile: string;
beforeEach(async () => {
  profile = await mkdtemp(join(tmpdir(), 'quendle-relay-'));
});
afterEach(() => rm(profile, { recursive: true, maxRetries: 5 }));

test('settings stay, and a file that cannot be used counts as none', async () => {
  const file = join(profile, 'call-relay', 'settings.json');
  const settings = createRelaySettings(file);
  expect(await settings.load()).toEqual(DEFAULT_SETTINGS);
  await settings.save(SAVED);
  expect(await readFile(file, 'utf8')).toBe('{"v":1,"startOnOpen":true,"day":"2026-01-05","dayBytes":12}');
  expect(await settings.load()).toEqual(SAVED);

  // Each change spoils one field of settings that are otherwise valid, so the defaults can only
  // come from that field's check.
  const unusable = [{ v: 2 }, { day: '2026-1-5' }, { dayBytes: -1 }, { dayBytes: 1.5 }, { startOnOpen: 'true' }];
  for (const change of unusable) {
    await writeFile(file, JSON.stringify({ ...SAVED, ...change }));
    expect(await settings.load()).toEqual(DEFAULT_SETTINGS);
  }
  // Spaces at the end keep the JSON valid; only the length, one above the limit of 4096, makes it
  // unusable.
  await writeFile(file, JSON.stringify(SAVED).padEnd(4097));
  expect(await settings.load()).toEqual(DEFAULT_SETTINGS);
});
