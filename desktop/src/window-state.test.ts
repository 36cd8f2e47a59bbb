import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Display, Rect } from './shell/shell.ts';
import { createWindowMemory, readWindowState, restoreBounds } from './window-state.ts';

const rect = (x: number, y: number, width: number, height: number): Rect => ({ x, y, width, height });
const display = (workArea: Rect): Display => ({ id: '1', bounds: workArea, workArea, scaleFactor: 1 });
const FULL_HD = rect(0, 0, 1920, 1040);
const DEFAULT = { width: 1320, height: 880 };

test.each([
  ['fits', rect(100, 50, 1320, 880), [FULL_HD], rect(100, 50, 1320, 880)],
  ['is too small', rect(100, 50, 500, 400), [FULL_HD], rect(100, 50, 900, 640)],
  ['is too large', rect(100, 50, 3000, 2000), [FULL_HD], rect(100, 50, 1920, 1040)],
  ['is wider than a small display', rect(0, 0, 1320, 700), [rect(0, 0, 800, 600)], rect(0, 0, 900, 640)],
  ['shows 100 pixels', rect(-1220, 940, 1320, 880), [FULL_HD], rect(-1220, 940, 1320, 880)],
  ['shows 60 pixels', rect(-1260, 0, 1320, 880), [FULL_HD], DEFAULT],
  [
    'lies on the second display',
    rect(2000, 0, 1320, 880),
    [FULL_HD, rect(1920, 0, 1000, 700)],
    rect(2000, 0, 1000, 700),
  ],
  ['lies on no display', rect(2000, 0, 1320, 880), [FULL_HD], DEFAULT],
])('a window that %s', (_, saved, areas, bounds) => {
  expect(restoreBounds({ ...saved, maximized: false }, areas.map(display))).toEqual(bounds);
});

test('a damaged record is ignored as a whole', () => {
  const saved = rect(1, 2, 1000, 700);
  expect(readWindowState({ ...saved, maximized: 'true' })).toEqual({ ...saved, maximized: false });
  for (const damaged of [{ ...saved, x: 1.5 }, { ...saved, width: '1000' }, { x: 1, y: 2 }, [1, 2], null]) {
    expect(readWindowState(damaged)).toBeNull();
  }
  expect(restoreBounds(null, [display(FULL_HD)])).toEqual(DEFAULT);
});

test('the place of the window outlives the run, and a file that cannot be written ends nothing', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'quendle-window-'));
  onTestFinished(() => rm(folder, { recursive: true, maxRetries: 5 }));
  const file = join(folder, 'window-state.json');
  const state = { maximized: true, bounds: { height: 700, width: 1000, y: 2, x: 1 } };
  const memory = createWindowMemory({ file, write: writeFile });
  expect(await memory.read()).toBeNull();
  await memory.save(state);
  expect(await readFile(file, 'utf8')).toBe('{"x":1,"y":2,"width":1000,"height":700,"maximized":true}');
  expect(await memory.read()).toEqual({ x: 1, y: 2, width: 1000, height: 700, maximized: true });

  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  onTestFinished(() => log.mockRestore());
  await createWindowMemory({ file, write: () => Promise.reject(new Error('Disk full')) }).save(state);
  expect(log).toHaveBeenCalledWith(expect.any(String), 'Disk full');
});
