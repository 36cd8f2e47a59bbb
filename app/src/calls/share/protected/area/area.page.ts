import { expect, onTestFinished, test, vi } from 'vitest';
import type { AreaCheck, Rect } from '../../../../../../lib/desktop-bridge.ts';
import { systemClock } from '../../../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../../../lib/flow/listeners.ts';
import { NO_MARKS, openScreen, press, readsIn, watchFrames, watchWindows } from '../screen-fixture.ts';
import { areaShare } from './area.ts';
import type { AreaBridge } from './choose-area.ts';

const SECRET: Rect = { x: 60, y: 40, width: 200, height: 100 };
const RIGHT: Rect = { x: 0.5, y: 0, width: 0.5, height: 1 };

function prepare(mode: 'frame' | 'preview', capture?: () => Promise<MediaStream>) {
  const screen = openScreen(SECRET);
  const windows = watchWindows(capture ?? (async () => screen.stream));
  const areas = createListeners<[Rect | null]>();
  const checks = createListeners<[AreaCheck]>();
  const desktop = {
    shareAreaMode: mode,
    armShareArea: vi.fn(async () => true),
    shareAreaAction: vi.fn(),
    shareAreaState: async (): Promise<Rect | null> => RIGHT,
    onShareAreaState: areas.add,
    shareAreaCheck: vi.fn(async (): Promise<AreaCheck> => ({ fits: true, refusal: null })),
    onShareAreaCheck: checks.add,
  } satisfies AreaBridge;
  const failed = vi.fn();
  const source = areaShare({ page: window, clock: systemClock, desktop, boxes: null, marks: NO_MARKS, failed });
  onTestFinished(source.stop);
  return { screen, windows, areas, checks, desktop, source };
}

test('others see what lies in the frame, and nothing else when the frame or the screen changes', async () => {
  const { screen, windows, areas, desktop, source } = prepare('frame');
  const started = source.start();
  await press(windows[0], 'Start sharing');
  const stream = await started;
  const seen = watchFrames(stream.getVideoTracks()[0] as MediaStreamTrack);
  await expect.poll(() => seen.at(-1)?.ground).toBe(320 * 360);
  expect(readsIn(windows[0])).toMatch('Sharing inside this frame');

  // what lay beside the frame is in it after the display has changed
  Object.assign(screen.canvas, { width: 320, height: 180 });
  screen.draw({ x: 200, y: 0, width: 100, height: 100 });
  await expect.poll(() => seen.at(-1)?.ground).toBe(0);
  expect(readsIn(windows[0])).toBe('Keep the frame on its original monitor');
  Object.assign(screen.canvas, { width: 640, height: 360 });
  screen.draw(SECRET);
  await expect.poll(() => seen.at(-1)?.ground).toBe(320 * 360);
  areas.tell(null);
  await expect.poll(() => seen.at(-1)?.ground).toBe(0);
  expect(Math.max(...seen.map(({ secret }) => secret))).toBe(0);

  const ended = new Promise((resolve) => stream.getVideoTracks()[0]?.addEventListener('ended', resolve));
  await press(windows[0], 'Stop sharing');
  await ended;
  expect([windows[0]?.closed, screen.picture.readyState]).toEqual([true, 'ended']);
  expect(desktop.shareAreaAction).toHaveBeenLastCalledWith('close');
});

test('a frame that stands badly can be moved and shared, unless its screen is unknown', async () => {
  const { windows, checks, desktop, source } = prepare('frame', () => Promise.reject(new Error('Refused.')));
  const started = source.start();
  started.catch(() => {});
  desktop.shareAreaCheck.mockResolvedValue({ fits: true, refusal: 'placement' });
  await press(windows[0], 'Start sharing');
  await expect.poll(() => desktop.armShareArea.mock.calls.length).toBe(2);
  checks.tell({ fits: false, refusal: 'placement' });
  expect(readsIn(windows[0])).toBe('Move the whole frame onto one screen to share it');
  expect(windows[0]?.document.querySelector<HTMLButtonElement>('.primary')?.disabled).toBe(true);

  checks.tell({ fits: true, refusal: null });
  desktop.shareAreaCheck.mockResolvedValue({ fits: true, refusal: 'source' });
  await press(windows[0], 'Start sharing');
  await expect(started).rejects.toThrow('could not tell which screen');
});

test('a member who cancels while they choose shares nothing, also when the capture comes later', async () => {
  const captured = Promise.withResolvers<MediaStream>();
  const { screen, windows, source } = prepare('frame', () => captured.promise);
  const started = source.start();
  started.catch(() => {});
  await press(windows[0], 'Start sharing');
  await press(windows[0], 'Cancel');
  await expect(started).rejects.toThrow('Sharing cancelled.');
  captured.resolve(screen.stream);
  await expect.poll(() => screen.picture.readyState).toBe('ended');
});

test('where no window can be placed, a box on a picture of the screen says what others see', async () => {
  const { screen, windows, source } = prepare('preview');
  const started = source.start();
  await press(windows[0], 'Choose a screen');
  const find = (name: string) =>
    [...(windows[0]?.document.querySelectorAll<HTMLElement>('.grip') ?? [])].find(
      ({ ariaLabel }) => ariaLabel === name,
    );
  await expect.poll(() => find('Resize shared area from top left')).toBeDefined();
  const toRight = (name: string, times: number) => {
    for (let time = 0; time < times; time++) {
      find(name)?.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowRight', bubbles: true }));
    }
  };
  toRight('Resize shared area from top left', 100); // as small as it gets
  await press(windows[0], 'Share this area');
  const stream = await started;
  const seen = watchFrames(stream.getVideoTracks()[0] as MediaStreamTrack);
  await expect.poll(() => seen.at(-1)?.ground).toBe(64 * 360);

  Object.assign(screen.canvas, { width: 320, height: 180 });
  screen.draw({ x: 280, y: 0, width: 40, height: 100 });
  await expect.poll(() => seen.at(-1)).toEqual({ secret: 0, ground: 0 });
  expect(readsIn(windows[0])).toMatch('others see a cover');
  expect(Math.max(...seen.map(({ secret }) => secret))).toBe(0);
  screen.draw({ x: 0, y: 0, width: 10, height: 10 });
  toRight('Shared area; arrow keys move it', 1);
  await expect.poll(() => seen.at(-1)?.ground).toBe(32 * 180);
});
