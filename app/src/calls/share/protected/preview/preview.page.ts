/*
 * Plays one protected share through in a real page, from the refused whole screen to the closed
 * window. The fixture supplies fake captures, and the test presses the buttons by their names
 * while it collects what the sent track shows. Its steps build on each other: each takes over the
 * masks, the size and the hidden state that the one before has left.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { systemClock } from '../../../../../../lib/flow/clock.ts';
import { openScreen, press, readsIn, watchFrames, watchWindows } from '../screen-fixture.ts';
import { previewShare } from './preview.tsx';

/** Below a new mask, from edge to edge. */
const SECRET = { x: 224, y: 126, width: 192, height: 108 };
const COVERED = { secret: 0, ground: 0 };

/**
 * The first request gets the monitor, later ones the window. SECRET lies where NEW_MASK falls on a
 * picture of 640 by 360: 0.35 × 640 = 224 and 0.35 × 360 = 126.
 */
function prepare() {
  const screens = (['monitor', 'window'] as const).map((displaySurface) => {
    const screen = openScreen(SECRET);
    screen.picture.getSettings = () => ({ displaySurface });
    return screen;
  });
  const [whole, one] = screens as [ReturnType<typeof openScreen>, ReturnType<typeof openScreen>];
  const left = [whole, one];
  const windows = watchWindows(async () => (left.shift() ?? one).stream);
  const failed = vi.fn();
  const source = previewShare({ page: window, clock: systemClock, withArea: false, failed });
  onTestFinished(source.stop);
  return { whole, one, windows, source };
}

test('others see nothing that the person has masked, and nothing at all while the person changes a mask', async () => {
  const { whole, one, windows, source } = prepare();
  // Not awaited yet, since it resolves only after "Start protected sharing" is pressed.
  const started = source.start();
  await press(windows[0], 'Choose a window or tab');
  await expect.poll(() => readsIn(windows[0])).toMatch('whole-screen');
  expect(whole.picture.readyState).toBe('ended');
  await press(windows[0], 'Choose a window or tab');
  await press(windows[0], 'Hide a region');
  expect(windows[0]?.document.activeElement?.ariaLabel).toBe('Hidden region 1');
  await press(windows[0], 'Start protected sharing');
  const stream = await started;
  const seen = watchFrames(stream.getVideoTracks()[0] as MediaStreamTrack);
  await expect.poll(() => seen.at(-1)?.ground).toBeGreaterThan(100_000);

  // An edit after the start hides the share at once, so the picture is covered although the mask
  // is gone.
  await press(windows[0], 'Remove selected mask');
  await expect.poll(() => seen.at(-1)).toEqual(COVERED);
  expect([one.sound.enabled, readsIn(windows[0])]).toEqual([false, expect.stringMatching('^Hidden')]);
  await press(windows[0], 'Hide a region');
  await press(windows[0], 'Show my share');
  await expect.poll(() => seen.at(-1)?.ground).toBeGreaterThan(100_000);

  // another size, and what is masked lies somewhere else
  Object.assign(one.canvas, { width: 960, height: 540 });
  // The secret keeps its pixels while the mask grows with the picture: it would now begin at 0.35
  // × 960 = 336, and leave 224 to 336 open.
  one.draw(SECRET);
  await expect.poll(() => seen.at(-1)).toEqual(COVERED);
  await press(windows[0], 'Show my share');
  // Leaves time for a frame to arrive uncovered, if the press before had any effect.
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(seen.at(-1)).toEqual(COVERED);
  expect(Math.max(...seen.map(({ secret }) => secret))).toBe(0);
  one.draw({ x: 0, y: 0, width: 1, height: 1 });
  await press(windows[0], 'Confirm changed source');
  await expect.poll(() => seen.at(-1)?.ground).toBeGreaterThan(200_000);

  // Listens before the window closes, or the event could be missed.
  const ended = new Promise((resolve) => stream.getVideoTracks()[0]?.addEventListener('ended', resolve));
  windows[0]?.close();
  await ended;
  expect([one.picture.readyState, one.sound.readyState]).toEqual(['ended', 'ended']);
});
