import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import type * as files from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { seededRandom } from '../../../testing/moody-relay.ts';
import { seeds } from '../../../testing/seeds.ts';
import { findInstalledCopy } from '../installed-copy.ts';
import { placeBeside, removeOldCopies, type StagedCopy, stageCopy } from './staged-copy.ts';
import { takePlace } from './take-place.ts';

const SEEDS = seeds(process.env.UPDATE_FIRST_RUN, 40);
const STEPS = 12;
const OLDEST = '0.1.207';
const NEWER = ['0.1.208', '0.1.209'];
const NAMES = ['quendle', 'resources/a', 'resources/app.json', 'resources/b/c', 'resources/d'];
const TWO_DAYS_MS = 2 * 24 * 60 * 60 * 1000;

/** Changes on the disk until the program is killed. Afterwards it can do nothing. */
let left = Number.POSITIVE_INFINITY;
const isKilled = () => left < 0;
/** `half` is what the change leaves when the program is killed in the middle of it. */
function change(half = () => {}): void {
  if (isKilled()) throw new Error('killed');
  left--;
  if (!isKilled()) return;
  half();
  throw new Error('killed');
}

vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof files>();
  return {
    ...real,
    async rename(from: string, to: string) {
      change();
      await real.rename(from, to);
    },
    async mkdir(path: string, options?: object) {
      change();
      await real.mkdir(path, options);
    },
    async rm(path: string, options?: object) {
      change(() => {
        const inside = filesIn(path);
        for (const name of inside.slice(0, inside.length / 2)) rmSync(join(path, name));
      });
      await real.rm(path, options);
    },
  };
});
vi.mock('node:child_process', () => ({
  execFile(_tar: string, [, archive, , folder]: readonly string[], done: (error: unknown) => void) {
    try {
      fill(join(folder as string, 'Quendle-linux-x64'), archive as string, change);
      done(null);
    } catch (error) {
      done(error);
    }
  },
}));
vi.mock('../lock-file.ts', () => ({ lockFile: async () => true }));
vi.mock('./sync-folder.ts', () => ({ syncFolder: async () => {}, syncNames: async () => {} }));

function filesIn(folder: string): string[] {
  try {
    const entries = readdirSync(folder, { recursive: true, withFileTypes: true });
    return entries
      .filter((entry) => entry.isFile())
      .map((entry) => join(entry.parentPath, entry.name).slice(folder.length + 1));
  } catch {
    return [];
  }
}

function fill(folder: string, version: string, step: typeof change = () => {}): void {
  for (const name of NAMES) {
    const path = join(folder, name);
    const text = name.endsWith('.json') ? JSON.stringify({ version }) : version;
    mkdirSync(dirname(path), { recursive: true });
    step(() => writeFileSync(path, text.slice(0, 4)));
    writeFileSync(path, text);
  }
}

/** Several profiles update one installed folder, and are killed in the middle of anything. */
async function play(seed: number): Promise<void> {
  const random = seededRandom(seed);
  const below = (most: number) => Math.floor(random() * most);
  const pick = <T>(all: readonly T[]) => all[below(all.length)] as T;
  const top = mkdtempSync(join(tmpdir(), 'quendle-random-'));
  onTestFinished(() => rmSync(top, { recursive: true, force: true, maxRetries: 5 }));
  const installed = join(top, 'Quendle');
  fill(installed, OLDEST);
  const read = (name: string) => readFileSync(join(installed, name), 'utf8');
  const happened: string[] = [];

  const profiles = ['ann', 'bob', 'cem'].map((name) => {
    const place = placeBeside(installed, name);
    let runs: string | undefined = OLDEST;
    let ready: StagedCopy | undefined;

    async function open(program: string, version: string, now: number): Promise<void> {
      ready = undefined;
      runs = version;
      await takePlace(await findInstalledCopy(program), version);
      await removeOldCopies(place, version, now);
    }
    const start = (now = Date.now()) => open(join(installed, 'quendle'), read('quendle'), now);

    async function step(): Promise<void> {
      const version = pick(NEWER);
      if (runs === undefined || below(12) === 0) {
        happened.push(`${name} starts`);
        await start();
      } else if (ready) {
        happened.push(`${name} restarts into ${ready.version}`);
        await open(ready.program, ready.version, Date.now());
      } else if (version > runs) {
        happened.push(`${name} fetches ${version}`);
        ready = await stageCopy(version, { version, platform: 'linux', arch: 'x64' }, place);
      }
    }
    return {
      start,
      async step() {
        left = below(2) ? below(12) : Number.POSITIVE_INFINITY;
        try {
          await step();
        } catch (error) {
          if (!isKilled()) throw error;
          happened.push('killed');
          ready = undefined;
          runs = undefined;
        }
        left = Number.POSITIVE_INFINITY;
      },
    };
  });

  try {
    for (let steps = 0; steps < STEPS; steps++) {
      await pick(profiles).step();
      expect([OLDEST, ...NEWER]).toContain(read('quendle'));
    }
    for (const { start } of profiles) await start(Date.now() + TWO_DAYS_MS);
    const version = read('quendle');
    expect(NAMES.map(read)).toEqual(
      NAMES.map((name) => (name.endsWith('.json') ? JSON.stringify({ version }) : version)),
    );
    expect(readdirSync(top)).toEqual(['Quendle']);
  } catch (error) {
    throw new Error(`run ${seed}: ${happened.join(', ')}`, { cause: error });
  }
}

test('whichever step is cut short, the installed program is whole, and its next start makes it one version', async () => {
  for (const seed of SEEDS) await play(seed);
});
