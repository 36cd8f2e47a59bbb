import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../../../../testing/fake-clock.ts';
import { PersonFinder, type Segmenter } from './person-finder.ts';

const FRAME = {} as CanvasImageSource;
const mask = { width: 1, height: 1, data: Float32Array.of(1) };

function start(load: () => Promise<Segmenter>) {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const clock = createFakeClock();
  const loadSegmenter = vi.fn(load);
  const finder = new PersonFinder({ clock, loadSegmenter, onChange() {} });
  finder.want(true);
  return { clock, finder, loadSegmenter };
}

test('a cut-out that does not load is tried again, ever more rarely, and at once when the person chooses anew', async () => {
  const { clock, finder, loadSegmenter } = start(() => Promise.reject(new Error('It is missing.')));
  const waits: number[] = [];
  for (let tries = 1; tries < 6; tries++) {
    await expect.poll(() => finder.status).toBe('degraded');
    const since = clock.steadyMs();
    while (loadSegmenter.mock.calls.length === tries) await clock.pass(1000);
    waits.push(clock.steadyMs() - since);
  }
  expect(waits).toEqual([2000, 5000, 15_000, 30_000, 30_000]);
  expect([finder.error, finder.untrustworthy, await finder.find(FRAME)]).toEqual(['It is missing.', true, null]);
  finder.want(false);
  expect([finder.status, finder.untrustworthy]).toEqual(['idle', false]);
  await clock.pass(60_000);
  expect(loadSegmenter).toHaveBeenCalledTimes(6);
  finder.want(true);
  expect(loadSegmenter).toHaveBeenCalledTimes(7);
});

test('one that fails five times in a row is loaded anew, and believed after thirty pictures', async () => {
  let isBroken = false;
  const close = vi.fn();
  const segment = async () => {
    if (isBroken) throw new Error('Invalid foreground mask');
    return mask;
  };
  const { clock, finder } = start(async () => ({ segment, close }));
  await expect.poll(() => finder.status).toBe('ready');
  const find = async (times: number) => {
    for (let time = 0; time < times; time++) await finder.find(FRAME);
  };
  isBroken = true;
  await find(4);
  isBroken = false;
  await find(1);
  isBroken = true;
  await find(4);
  expect(finder.status).toBe('ready');
  await find(1);
  expect([finder.status, close.mock.calls.length]).toEqual(['degraded', 1]);
  isBroken = false;
  await clock.pass(2000);
  await expect.poll(() => finder.status).toBe('ready');
  await find(29);
  expect(finder.untrustworthy).toBe(true);
  await find(1);
  expect(finder.untrustworthy).toBe(false);
});
