/*
 * Checks both ways of laying marks over what is shared: own windows with a board and a toolbar,
 * and a companion reached through the desktop. The desktop is a set of spies and two listener
 * lists, through which a case speaks as the desktop would. Pen, marks and stop are spies too, so
 * each case acts on one side and reads what arrived on the other.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { CompositorCommand } from '../../../../../lib/desktop-bridge.ts';
import { createLife } from '../../../../../lib/flow/life.ts';
import { createListeners } from '../../../../../lib/flow/listeners.ts';
import { showMarksByCompositor, showMarksOnScreen } from './marks-on-screen.tsx';
import { NO_MARKS, press, watchWindows } from './screen-fixture.ts';

function prepare() {
  const life = createLife();
  onTestFinished(life.close);
  const commands = createListeners<[lease: string, command: CompositorCommand]>();
  const drawing = createListeners<[boolean]>();
  const desktop = {
    marksAction: vi.fn(),
    onMarksDrawing: drawing.add,
    onCompositorMark: commands.add,
    compositorMarksBegin: vi.fn(async (_lease: string, _kind: 'window' | 'screen') => true),
    compositorMarksPaint: vi.fn(),
    compositorMarksEnd: vi.fn(),
  };
  const pen = { begin: vi.fn(), move: vi.fn(), end: vi.fn() };
  const author = { key: 'ben', label: 'Ben' };
  const points = [
    { x: 0, y: 0 },
    { x: 1, y: 1 },
  ];
  // One stroke more than the 100 the desktop takes, to show where the limit holds and where it
  // does not.
  const shown = Array.from({ length: 101 }, (_, index) => ({ strokeId: `${index}`, points, author, alpha: 1 }));
  const marks = { ...NO_MARKS, on: () => shown, openPen: () => pen, wipe: vi.fn() };
  const needs = { page: window, desktop, marks, shareId: 'screen', stop: vi.fn() };
  return { life, commands, drawing, desktop, pen, marks, needs, points };
}

test('marks are drawn over the shared screen itself, until one of the two windows closes', async () => {
  const { life, drawing, desktop, marks, needs } = prepare();
  const windows = watchWindows(() => Promise.reject());
  showMarksOnScreen(life, needs);
  const [board, tools] = windows;
  // The board in the own window draws all 101. The limit belongs to the companion alone.
  expect(board?.document.querySelector('canvas')?.dataset.strokes).toBe('101');
  await press(tools, 'Draw');
  expect(desktop.marksAction.mock.calls).toEqual([['draw', true]]);
  await press(tools, 'Use window');
  await press(tools, 'Draw');
  // Comes from the desktop, so the button has to read "Draw" again with no click. If it did not,
  // the next press would find no such button.
  drawing.tell(false); // the desktop has stopped it
  await press(tools, 'Draw');
  await press(tools, 'Clear marks');
  await press(tools, 'Stop sharing');
  expect([marks.wipe.mock.calls, needs.stop.mock.calls.length]).toEqual([[['screen']], 1]);
  // Closing one window ends the life they share, which closes the other and tells the desktop that
  // drawing is over.
  tools?.close();
  await expect.poll(() => board?.closed).toBe(true);
  expect(desktop.marksAction).toHaveBeenLastCalledWith('draw', false);
});

test('the system’s companion draws the same, and is heard for as long as it is the one that was asked', async () => {
  const { life, commands, desktop, pen, marks, needs, points } = prepare();
  await showMarksByCompositor(life, 'screen', needs);
  const lease = desktop.compositorMarksBegin.mock.calls[0]?.[0] as string;
  const [told, strokes] = desktop.compositorMarksPaint.mock.calls[0] ?? [];
  // 100 of the 101 strokes are sent. All have the same points and author, so the first one sent
  // can stand for any.
  expect([told, strokes.length, strokes[0]]).toEqual([lease, 100, { points, alpha: 1, color: '#ffd447' }]);

  const stroke = (drawn: unknown) => commands.tell(lease, { op: 'stroke', points: drawn });
  commands.tell('another', { op: 'stop' });
  // No list at all, a line with one point beyond 1, and a coordinate given as text. The second has
  // two good points as well, yet nothing of it may be drawn.
  for (const drawn of [null, [{ x: 2, y: 0 }, ...points], [{ x: '0', y: 0 }]]) stroke(drawn);
  expect([needs.stop.mock.calls.length, pen.begin.mock.calls.length]).toEqual([0, 0]);
  stroke(points);
  // The two points of the line become one begin, one move and one end.
  expect([pen.begin.mock.lastCall?.[0], pen.move.mock.lastCall?.[0], pen.end.mock.calls.length]).toEqual([
    ...points,
    1,
  ]);
  commands.tell(lease, { op: 'clear' });
  commands.tell(lease, { op: 'stop' });
  expect([marks.wipe.mock.calls, needs.stop.mock.calls.length]).toEqual([[['screen']], 1]);
  // The end names the same lease, so the desktop knows whose marks to take away.
  await life.close();
  expect(desktop.compositorMarksEnd).toHaveBeenCalledWith(lease);
});
