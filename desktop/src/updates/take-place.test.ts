import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import type * as files from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { findInstalledCopy } from '../installed-copy.ts';
import { takePlace } from './take-place.ts';

/** How many files can still be moved before the power fails. */
let movesLeft = Number.POSITIVE_INFINITY;
vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof files>();
  const rename: typeof files.rename = async (from, to) => {
    if (movesLeft-- <= 0) throw new Error('power cut');
    await real.rename(from, to);
  };
  return { ...real, rename };
});

let top: string;
let installed: string;
let update: string;
beforeEach(() => {
  top = mkdtempSync(join(tmpdir(), 'quendle-place-'));
  installed = join(top, 'Quendle');
  update = join(top, 'Quendle.update-0.1.208.ab12', 'Quendle-linux-x64');
  fill(installed, '0.1.207');
  fill(update, '0.1.208');
});
afterEach(() => {
  movesLeft = Number.POSITIVE_INFINITY;
  rmSync(top, { recursive: true });
});

function fill(folder: string, version: string): void {
  const content = {
    quendle: version,
    'resources/app.json': JSON.stringify({ version }),
    'resources/helper/node': version,
  };
  for (const [name, text] of Object.entries(content)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
}

const read = (name: string) => readFileSync(join(installed, name), 'utf8');
const versions = () => [read('quendle'), JSON.parse(read('resources/app.json')).version, read('resources/helper/node')];
const start = async (folder: string) => takePlace(await findInstalledCopy(join(folder, 'quendle')), read('quendle'));

test('wherever it is cut short, a whole program stands there, and its next start finishes the update', async () => {
  for (let moves = 0; moves < 3; moves++) {
    movesLeft = moves;
    await expect(takePlace(await findInstalledCopy(join(update, 'quendle')), '0.1.208')).rejects.toThrow('power cut');
    movesLeft = Number.POSITIVE_INFINITY;
    await start(installed);
    const now = moves === 0 ? '0.1.207' : '0.1.208';
    expect(versions()).toEqual([now, now, now]);
    if (moves > 0) expect(readdirSync(top)).toEqual(['Quendle']);
    fill(installed, '0.1.207');
    fill(update, '0.1.208');
  }
});

test('of two that restart at once, both leave the newer one there and nothing beside it', async () => {
  const newer = join(top, 'Quendle.update-0.1.209.cd34', 'Quendle-linux-x64');
  fill(newer, '0.1.209');
  const copies = await Promise.all([newer, update].map((folder) => findInstalledCopy(join(folder, 'quendle'))));
  expect(copies.map(({ program }) => program)).toEqual([join(installed, 'quendle'), join(installed, 'quendle')]);
  await Promise.all(copies.map((copy, index) => takePlace(copy, index === 0 ? '0.1.209' : '0.1.208')));
  expect(versions()).toEqual(['0.1.209', '0.1.209', '0.1.209']);
  expect(readdirSync(top)).toEqual(['Quendle']);
});
