/*
 * Runs the marks server on a temporary folder and talks to it over HTTP, with the address and
 * token taken from its file. Each test gets its own folder, server and list of emitted commands
 * from `open`. `read` has to be called again after a new start, because the token changes with it.
 */
import { mkdtemp, readdir, readFile, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { CompositorCommand } from '../../../lib/desktop-bridge.ts';
import { createCompositorMarks } from './compositor-marks.ts';

const POINTS = [
  { x: 0, y: 0 },
  { x: 1, y: 0.5 },
];
/**
 * `points` is unknown so that tests can also pass invalid values.
 */
const stroke = (points: unknown = POINTS) => ({ points, color: '#FF0000', alpha: 1 });

async function open() {
  const parent = await mkdtemp(join(tmpdir(), 'quendle-marks-'));
  onTestFinished(() => rm(parent, { recursive: true, force: true, maxRetries: 5 }));
  // These nested folders do not exist yet, so the first start has to create them.
  const folder = join(parent, 'state', 'quendle');
  const marks = createCompositorMarks(folder);
  // Registered after the removal of the folder. Vitest by default runs such hooks in reverse
  // order, so the server stops before its folder goes.
  onTestFinished(marks.stop);
  const commands: CompositorCommand[] = [];
  const start = () => marks.start('screen', (command) => void commands.push(command));
  /** Reads the state as the companion does. */
  async function read() {
    const { url, token } = JSON.parse(await readFile(join(folder, 'annotations.json'), 'utf8'));
    async function ask(path: string, body?: unknown, headers: Readonly<Record<string, string>> = {}) {
      // Undefined makes a GET, while null is posted as JSON `null`, which is no record and so gets
      // 409.
      const options = body === undefined ? {} : { method: 'POST', body: JSON.stringify(body) };
      return fetch(url + path, { ...options, headers: { Authorization: `Bearer ${token}`, ...headers } });
    }
    const state = async () => (await ask('/state')).json();
    return { ask, state };
  }
  return { folder, marks, commands, start, read };
}

test('the companion of this share alone reads its marks, and draws', async () => {
  const { folder, marks, commands, start, read } = await open();
  expect(await start()).toBe(true);
  expect((await stat(join(folder, 'annotations.json'))).mode & 0o777).toBe(0o600);
  const { ask, state } = await read();
  expect(await marks.waitForCompanion(10)).toBe(false);
  // The wait begins before the state is read, since it is that read which must end it.
  const waiting = marks.waitForCompanion(5000);
  const { session } = await state();
  expect(await waiting).toBe(true);

  const far = { x: 1.1, y: 0 };
  // The order matters to the checks below: just the accepted stroke and `clear` emit commands,
  // without the extra field `more`, and `/target` changes the kind that the next state shows.
  const cases = [
    ['/stroke', { session, points: [{ ...POINTS[0], more: 1 }, POINTS[1]] }, 204],
    ['/stroke', { session, points: [POINTS[0]] }, 400],
    ['/stroke', { session, points: Array(257).fill(POINTS[0]) }, 400],
    ['/stroke', { session, points: [POINTS[0], far] }, 400],
    ['/stroke', { session: 'another', points: POINTS }, 409],
    ['/stroke', null, 409],
    ['/stroke', { session, points: 'x'.repeat(40_000) }, 413],
    ['/action', { session, action: 'clear' }, 204],
    ['/action', { session, action: 'open' }, 400],
    ['/target', { session, kind: 'window' }, 204],
    ['/other', { session }, 404],
  ] as const;
  for (const [path, body, status] of cases) expect((await ask(path, body)).status, `${path} ${status}`).toBe(status);
  expect(commands).toEqual([{ op: 'stroke', points: POINTS }, { op: 'clear' }]);
  expect((await state()).kind).toBe('window');
  expect((await ask('/state', undefined, { Origin: 'https://example.org' })).status).toBe(403);
  expect((await ask('/state', undefined, { Authorization: 'Bearer x' })).status).toBe(403);
});

test('the latest marks are served, as many as one answer holds', async () => {
  const { marks, start, read } = await open();
  expect(marks.render([stroke()])).toBe(false);
  await start();
  const { state } = await read();
  // With 256 points in each stroke, 100 strokes exceed the size limit. The earliest are dropped,
  // so the last one, at y = 0.99, must remain.
  const line = (y: number) => Array.from({ length: 256 }, (_, index) => ({ x: index / 255, y }));
  expect(marks.render(Array.from({ length: 100 }, (_, index) => stroke(line(index / 100))))).toBe(true);
  const { strokes } = await state();
  expect([strokes.length, strokes.at(-1).points[0].y]).toEqual([27, 0.99]);
  // One bad stroke rejects the whole call, and the 27 strokes from before stay in place.
  for (const wrong of [Array(101).fill(stroke()), [stroke(), stroke([])], [{ ...stroke(), color: 'red' }], 'all']) {
    expect(marks.render(wrong)).toBe(false);
  }
  expect((await state()).strokes).toHaveLength(27);
});

test('the later of two starts counts, and no file is left after the end', async () => {
  const { folder, marks, start, read } = await open();
  await start();
  const before = await read();
  const { session } = await before.state();
  // The second call raises the revision before the first has finished opening, so the first gives
  // up.
  expect(await Promise.all([start(), start()])).toEqual([false, true]);
  await expect(before.state()).rejects.toThrow();
  const { ask } = await read();
  // The new token is accepted, but the session belongs to the share before, hence 409.
  expect((await ask('/action', { session, action: 'stop' })).status).toBe(409);
  await marks.stop();
  expect(await readdir(folder)).toEqual([]);
});
