import { expect, test } from 'vitest';
import type { RedactionState } from '../../../lib/desktop-bridge.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import type { Display, Rect } from '../shell/shell.ts';
import { boxId, createRedaction } from './redaction.ts';
import { fakeToolWindow } from './tool-window-fixture.ts';

const display = (id: string, bounds: Rect): Display => ({ id, bounds, workArea: bounds, scaleFactor: 1 });
const LEFT = display('1', { x: 0, y: 0, width: 1920, height: 1080 });
const RIGHT = display('2', { x: 1920, y: 0, width: 1280, height: 800 });

async function open(displays: readonly Display[] = [LEFT, RIGHT]) {
  const clock = createFakeClock();
  const states: RedactionState[] = [];
  let displaysChange = () => {};
  const cursor = { x: 100, y: 100 };
  const redaction = createRedaction({
    clock,
    send: (_channel, state) => void states.push(state),
    shell: {
      openScreen: async () => {},
      displays: async () => [...displays],
      cursor: async () => ({ ...cursor }),
      onDisplays(changed) {
        displaysChange = changed;
        return () => {};
      },
    },
  });
  const settled = () => new Promise((resolve) => setImmediate(resolve));
  async function add(id: string) {
    const window = fakeToolWindow();
    redaction.attach(window, id);
    await settled();
    return window;
  }
  async function act(action: string, value?: unknown, id = 'a') {
    redaction.action(id, action, value);
    await settled();
  }
  return { clock, states, cursor, redaction, add, act, displaysChange: () => displaysChange() };
}

test('a box follows the real pointer, and ends at the edge of its display', async () => {
  const { states, cursor, redaction, add, act } = await open();
  const redactionActs = (...actions: readonly string[]) => {
    for (const action of actions) redaction.action('a', action, undefined);
  };
  const box = await add('a');
  expect(box.bounds()).toEqual({ x: 780, y: 430, width: 360, height: 220 });
  await act('drag'); // the person does not hold the box
  await act('move-start');
  Object.assign(cursor, { x: 1200, y: 100 });
  redactionActs('drag', 'drag-end'); // the person lets go right after the movement
  await act('drag-end');
  // most of it lies on the other display
  expect(box.bounds()).toEqual({ x: 1920, y: 430, width: 360, height: 220 });
  expect(states.at(-1)?.boxes).toEqual([{ id: 'a', on: true, bounds: box.bounds() }]);
  await act('resize-start', 'sw');
  Object.assign(cursor, { x: 1000, y: 200 });
  await act('drag');
  expect(box.bounds()).toEqual({ x: 1920, y: 430, width: 360, height: 320 });
  await act('drag-end');
  Object.assign(cursor, { x: 0, y: 0 });
  await act('drag');
  await act('nudge', { dx: 500, dy: 0 });
  expect(box.bounds()).toMatchObject({ x: 1970, y: 430 });
  expect(box.shape).toHaveLength(6);
});

test('a box lies where the person has let it go, although the pointer is elsewhere when the program hears of that', async () => {
  const { cursor, add, act } = await open();
  const box = await add('a');
  Object.assign(cursor, { x: 1500, y: 900 });
  await act('move-start', { x: 800, y: 440 });
  await act('drag-end', { x: 830, y: 455 });
  expect(box.bounds()).toMatchObject({ x: 810, y: 445 });
});

test('boxes are switched, closed and known by their ids', async () => {
  const { states, redaction, add, act } = await open();
  const [first, second] = [await add('a'), await add('b')];
  const again = await add('a');
  expect([first.isClosed, again.isClosed]).toEqual([false, true]);
  const on = () => states.at(-1)?.boxes.map((box) => box.on);
  await act('all', 'true');
  await act('toggle');
  expect(on()).toEqual([false, true]);
  await act('all', true);
  await act('nothing');
  await act('toString');
  expect(on()).toEqual([true, true]);
  await act('close');
  expect([first.isClosed, on()]).toEqual([true, [true]]);
  redaction.closeAll();
  expect([second.isClosed, on()]).toEqual([true, []]);
  const ids = ['about:blank#quendle-redaction-box-m5x1k2p0-0', 'about:blank#quendle-redaction-box-A', 'about:blank'];
  expect(ids.map(boxId)).toEqual(['m5x1k2p0-0', undefined, undefined]);
});

test('no box is trusted for a while after the displays have changed', async () => {
  const { clock, states, add, displaysChange } = await open();
  await add('a');
  displaysChange();
  expect(states.at(-1)?.settleUntil).toBe(clock.nowMs() + 1000);
  await new Promise((resolve) => setImmediate(resolve));
  const before = states.length;
  await clock.pass(250);
  expect(states.length - before).toBe(1);
  await clock.pass(800);
  expect(states.length - before).toBe(2);
});

test('covers find the right display, however late the engine hears of a change', async () => {
  const displays = [LEFT];
  const { clock, states, add, displaysChange } = await open(displays);
  await add('a');
  displaysChange();
  await clock.pass(10_000);
  displays[0] = RIGHT;
  await clock.pass(600);
  expect(states.at(-1)).toMatchObject({ displays: [{ id: '2' }] });
  expect(states.at(-1)?.settleUntil).toBeGreaterThan(clock.nowMs());
});

test('the page learns what the person has chosen to share', async () => {
  const { states, redaction } = await open();
  await redaction.captured({ id: 'screen:356:0', displayId: '2' });
  expect(states.at(-1)?.source).toEqual({ kind: 'screen', displayId: '2' });
  redaction.begin();
  expect(states.at(-1)?.source).toBeNull();
});
