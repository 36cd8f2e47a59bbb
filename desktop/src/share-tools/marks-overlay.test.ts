import { expect, test } from 'vitest';
import type { CaptureSource } from '../../../lib/desktop-bridge.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import type { Display, Rect } from '../shell/shell.ts';
import { createMarksOverlay } from './marks-overlay.ts';
import { fakeToolWindow } from './tool-window-fixture.ts';
import { watchShareWindow } from './watch-window.ts';

const SCREEN: Display = {
  id: '1',
  bounds: { x: 0, y: 0, width: 1600, height: 1000 },
  workArea: { x: 0, y: 30, width: 1600, height: 970 },
  scaleFactor: 1,
};
const settled = () => new Promise((resolve) => setImmediate(resolve));

async function open(shared: CaptureSource | null) {
  const told: boolean[] = [];
  let report: (bounds: Rect | null) => void = () => {};
  const overlay = createMarksOverlay({
    shell: { displays: async () => [SCREEN], onDisplays: () => () => {} },
    capture: () => shared,
    watch(_captureId, next) {
      report = next;
      return () => {};
    },
    send: (_channel, isDrawing) => void told.push(isDrawing),
  });
  const [board, tools] = [fakeToolWindow(), fakeToolWindow()];
  overlay.attach(board);
  overlay.attachTools(tools);
  await settled();
  return {
    overlay,
    board,
    tools,
    told,
    async report(bounds: Rect | null) {
      report(bounds);
      await settled();
    },
  };
}

test('marks on a whole screen lie over it, with their buttons in its corner', async () => {
  const { overlay, board, tools, told } = await open({ kind: 'screen', displayId: '1' });
  expect([board.bounds(), board.isShown]).toEqual([SCREEN.bounds, true]);
  expect(tools.bounds()).toEqual({ x: 1310, y: 30, width: 290, height: 48 });
  for (const value of [true, true, 'false', false]) overlay.action('draw', value);
  expect(told).toEqual([true, false]);
  expect(board.log).toEqual(['picture', 'mouse true', 'mouse false']);
  tools.close();
  board.close();
  expect((await open({ kind: 'screen', displayId: '2' })).board.isClosed).toBe(true);
  expect((await open(null)).tools.isClosed).toBe(true);
});

test('marks on a window follow it, and go while it cannot be seen', async () => {
  const { overlay, board, tools, told, report } = await open({ kind: 'window', captureId: 'window:12:0' });
  expect([board.isShown, tools.isShown, board.log.at(-1)]).toEqual([false, false, 'above window:12:0']);
  await report({ x: 200, y: 300, width: 700, height: 400 });
  expect([board.bounds().x, board.isShown, tools.isShown]).toEqual([200, true, true]);
  expect(tools.bounds()).toMatchObject({ x: 610, y: 252 });
  overlay.action('draw', true);
  await report(null);
  expect([board.isShown, tools.isShown, told]).toEqual([false, false, [true, false]]);
  board.close();
  expect(tools.isClosed).toBe(true);
});

test('marks on a window go when no word of its place has come for a moment', async () => {
  const clock = createFakeClock();
  const reports: (Rect | null)[] = [];
  const launched: string[] = [];
  let line = (_text: string) => {};
  const launch = (captureId: string, next: typeof line) => {
    launched.push(captureId);
    line = next;
    return () => {};
  };
  watchShareWindow('window:0:0', (bounds) => void reports.push(bounds), { clock, launch });
  expect([reports.splice(0), launched]).toEqual([[null], []]);
  const stop = watchShareWindow('window:12:0', (bounds) => void reports.push(bounds), { clock, launch });
  const place = { x: 1, y: 2, width: 30, height: 40 };
  for (const text of [JSON.stringify(place), 'null', '{', JSON.stringify({ ...place, width: 0 })]) line(text);
  line(JSON.stringify({ ...place, more: 'x'.repeat(600) }));
  expect(reports.splice(0)).toEqual([place, null, null, null, null]);
  line(JSON.stringify(place));
  await clock.pass(300);
  expect(reports.splice(0)).toEqual([place]);
  await clock.pass(200);
  expect(reports.splice(0)).toEqual([null]);
  stop();
  line(JSON.stringify(place));
  await clock.pass(1000);
  expect(reports).toEqual([]);
});
