import { expect, test } from 'vitest';
import type { Display, Rect } from '../shell/shell.ts';
import { areaRect } from './area-geometry.ts';
import { createShareArea } from './share-area.ts';
import { fakeToolWindow } from './tool-window-fixture.ts';

const rect = (x: number, y: number, width: number, height: number): Rect => ({ x, y, width, height });
const FULL_HD = rect(0, 0, 1920, 1080);
const display = (id: string, bounds: Rect): Display => ({ id, bounds, workArea: bounds, scaleFactor: 1 });
const ONE = display('1', FULL_HD);
const TWO = display('2', rect(1920, 0, 1280, 800));
const settled = () => new Promise((resolve) => setImmediate(resolve));

async function open(displays: Display[], mode: 'frame' | 'preview' = 'frame') {
  const sent: [string, unknown][] = [];
  let changed = () => {};
  const area = createShareArea(mode, {
    shell: {
      displays: async () => [...displays],
      onDisplays(listener) {
        changed = listener;
        return () => {};
      },
      cursor: async () => ({ x: 50, y: 50 }),
    },
    owner: () => undefined,
    send: (channel, value) => void sent.push([channel, value]),
  });
  const window = fakeToolWindow();
  area.attach(window);
  await settled();
  async function captured(id: string, displayId?: string) {
    area.arm(true);
    return area.captured({ id, displayId });
  }
  async function displaysChange() {
    changed();
    await settled();
  }
  return { area, window, sent, captured, displaysChange };
}

test('the shared area lies within the frame, and wholly on one display', () => {
  expect(areaRect(rect(312, 218, 976, 632), FULL_HD)).toEqual({ x: 1 / 6, y: 1 / 4, width: 1 / 2, height: 1 / 2 });
  expect(areaRect(rect(-8, -52, 1936, 1172), FULL_HD)).toEqual({ x: 0, y: 0, width: 1, height: 1 });
  expect(areaRect(rect(-9, -52, 1936, 1172), FULL_HD)).toBeNull();
});

test('only the screen below the frame can be shared, and only when the page has said so before', async () => {
  const { area, window, captured } = await open([ONE, TWO]);
  expect(await area.captured({ id: 'screen:1:0', displayId: '1' })).toBe(false);
  expect(await captured('screen:1:0', '2')).toBe(false);
  expect(area.check()).toEqual({ fits: true, refusal: 'placement' });
  expect([await captured('window:1:0'), area.check().refusal]).toEqual([false, 'placement']);
  expect([await captured('screen:1:0'), area.check().refusal]).toEqual([false, 'source']);
  window.setBounds(rect(1800, 100, 900, 600));
  expect([await captured('screen:1:0', '2'), area.check()]).toEqual([false, { fits: false, refusal: 'placement' }]);
  window.setBounds(rect(312, 218, 976, 632));
  expect([await captured('screen:1:0', '1'), area.check().refusal, area.state()?.width]).toEqual([true, null, 0.5]);
  window.setBounds(rect(2000, 100, 500, 300));
  expect(area.state()).toBeNull();
});

test('an area ends when its display changes, and with its window', async () => {
  const displays = [ONE];
  const { area, window, sent, captured, displaysChange } = await open(displays);
  expect(await captured('screen:1:0')).toBe(true);
  expect(area.state()).not.toBeNull();
  displays[0] = display('1', rect(0, 0, 2560, 1440));
  await displaysChange();
  expect(area.state()).toBeNull();
  window.close();
  expect([area.open, area.state(), sent.at(-1)]).toEqual([
    false,
    null,
    ['desktop:area-check', { fits: false, refusal: null }],
  ]);
});

test('the frame is moved and resized within limits, and a picture of the screen not at all', async () => {
  const { area, window } = await open([ONE]);
  area.action('bounds', rect(10, 20, 100, 9000));
  expect(window.bounds()).toEqual(rect(10, 20, 460, 8000));
  area.action('resize', { width: 500, height: Number.NaN });
  area.action('resize', { width: 500, height: 300 });
  expect(window.bounds()).toEqual(rect(10, 20, 500, 300));
  area.action('move-start', undefined);
  area.action('drawing', true);
  expect(window.log.slice(-2)).toEqual(['focus', 'mouse true']);

  const preview = await open([ONE], 'preview');
  for (const action of ['bounds', 'drawing', 'move']) preview.area.action(action, rect(1, 1, 900, 900));
  expect([preview.window.bounds().width, preview.window.log]).toEqual([1, []]);
  expect([await preview.captured('screen:1:0'), preview.area.check().fits]).toEqual([true, false]);
  preview.area.action('close', undefined);
  expect(preview.window.isClosed).toBe(true);
});
