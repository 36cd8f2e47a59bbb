/*
 * Runs a redacted share in a real page against a drawn screen and a fake desktop, and counts in
 * each frame that comes out how much of the secret and of the ground around it can be seen. Each
 * case prepares its own share, moves the boxes through the desktop and the secret through the
 * screen, then reads the list of seen frames. That list grows for as long as the share runs, so a
 * check over all of it also catches a single frame that showed too much. Checks of the latest
 * frame are polled, because frames arrive in their own time.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Rect } from '../../../../../../lib/desktop-bridge.ts';
import { pause, systemClock } from '../../../../../../lib/flow/clock.ts';
import { createLife } from '../../../../../../lib/flow/life.ts';
import { fakeDesktop, openScreen, watchFrames } from '../screen-fixture.ts';
import { createRedactionBoxes } from './boxes.ts';
import { redactedShare } from './redacted-share.ts';

const HERE: Rect = { x: 60, y: 40, width: 200, height: 100 };
const THERE: Rect = { x: 360, y: 200, width: 200, height: 100 };
const box = (bounds: Rect, on = true) => ({ boxes: [{ id: '0', on, bounds }] });
/**
 * Both counts are needed: a picture with only its box covered also has no secret, but still shows
 * ground.
 */
const COVERED = { secret: 0, ground: 0 };
const wait = (milliseconds: number) => pause(systemClock, milliseconds);

/**
 * The plain source's stop() does nothing here, so when the capture tracks end, it is the redacted
 * share that has stopped them.
 */
function prepare(...boxes: Rect[]) {
  const life = createLife();
  const screen = openScreen(HERE);
  const desktop = fakeDesktop(...boxes);
  const redaction = createRedactionBoxes(life, { page: window, clock: systemClock, desktop: desktop.bridge });
  const [note, failed] = [vi.fn(), vi.fn()];
  const plain = { start: vi.fn(async () => screen.stream), stop() {} };
  const source = redactedShare(plain, { document, clock: systemClock, boxes: redaction, note, failed });
  // The source is stopped before the life of the boxes closes, because its own closing still calls
  // boxes.hide(false).
  onTestFinished(() => {
    source.stop();
    return life.close();
  });
  return { screen, desktop, redaction, note, failed, plain, source };
}

/**
 * Waits for a first seen frame, so that no case goes on to judge an empty list.
 */
async function share(...boxes: Rect[]) {
  const prepared = prepare(...boxes);
  const stream = await prepared.source.start();
  const track = stream.getVideoTracks()[0] as MediaStreamTrack;
  const seen = watchFrames(track);
  await expect.poll(() => seen.length).toBeGreaterThan(0);
  return { ...prepared, stream, track, seen };
}

/**
 * The worst frame counts, not the last: one frame with the secret in it makes this more than 0.
 */
const most = (seen: readonly { readonly secret: number }[]) => Math.max(...seen.map(({ secret }) => secret));

test('what lies below a box never leaves the device: not at first, nor while the box or the whole screen moves', async () => {
  const { screen, desktop, seen, note } = await share(HERE);
  // Shows that the picture itself is coming through. Without this, a share covered from end to end
  // would also pass the checks for no secret.
  await expect.poll(() => seen.at(-1)?.ground).toBeGreaterThan(100_000);

  // pictures of the moment before are still on their way
  desktop.change(box(THERE));
  // The box is told of its new place before the secret is drawn there. The other way round, the
  // secret would lie bare for a moment through no doing of the share.
  screen.draw(THERE);
  await wait(200);
  for (let step = 0; step < 20; step++) {
    // Runs from x = 360 down to 360 - 15 * 19 = 75, with a box and a drawing every 20 ms, so that
    // new places keep overtaking frames still on their way.
    const moved = { ...THERE, x: THERE.x - 15 * step };
    desktop.change(box(moved));
    screen.draw(moved);
    await wait(20);
  }
  expect(most(seen)).toBe(0);

  // frames come late, then none come at all, and the box has gone on with what it hides
  screen.delay(700);
  await wait(800);
  // Lies at y 0 to 100, clear of the old place at 200 to 300. Frames 700 ms late still show the
  // secret in the old place, which therefore has to stay covered after the box has left.
  const higher = { ...THERE, y: 0 };
  desktop.change(box(higher));
  screen.draw(higher);
  await wait(1500);
  screen.freeze(true);
  await wait(800);
  desktop.change(box(THERE));
  // The last picture still has the secret at the higher place while the box is back below. Six
  // seconds without a newer frame must not uncover it: time alone proves nothing about the
  // picture.
  await wait(6000);
  expect(most(seen)).toBe(0);
  // Drawn before frames flow again, so that the first new one already has the secret below the
  // box.
  screen.draw(THERE);
  screen.freeze(false);
  screen.delay(0);

  // another desktop slides in below the box
  screen.draw(HERE, '#0f0');
  // The box is still at the other place while the secret is now drawn here, so no box hides it.
  // Only covering the whole picture can.
  await expect.poll(() => seen.at(-1)).toEqual(COVERED);
  expect(note).toHaveBeenLastCalledWith(expect.stringContaining('whole screen changes'));
  desktop.change(box(HERE));
  await expect.poll(() => seen.at(-1)?.ground).toBeGreaterThan(100_000);

  // the display changes, of which the desktop tells a moment later
  Object.assign(screen.canvas, { width: 480, height: 270 });
  // Setting the size of a canvas clears it, so the screen has to be drawn anew.
  screen.draw(HERE);
  await wait(100);
  const displays = [{ id: '1', bounds: { x: 0, y: 0, width: 480, height: 270 }, scaleFactor: 1 }];
  desktop.change({ displays, settleUntil: Date.now() + 1000 });
  await expect.poll(() => seen.at(-1)).toEqual(COVERED);
  // The words for settling and for moving both hold this phrase, so either reason will do.
  expect(note).toHaveBeenLastCalledWith(expect.stringContaining('for a moment'));
  // The smaller screen has 480 * 270 = 129,600 pixels in all, hence a lower bar than before.
  await expect.poll(() => seen.at(-1)?.ground).toBeGreaterThan(50_000);
  expect(most(seen)).toBe(0);
  expect(note).toHaveBeenLastCalledWith(null);
});

test('a hidden share shows and says nothing at once, until the person shows it again', async () => {
  const { redaction, seen, stream, note } = await share();
  const [sound] = stream.getAudioTracks();
  await expect.poll(() => seen.at(-1)?.secret).toBeGreaterThan(10_000);
  redaction.hide(true);
  // Checked with no wait in between: hiding has to reach the paint, which switches the sound,
  // within the same call.
  expect(sound?.enabled).toBe(false);
  const before = seen.length;
  // Asks for at least two more frames, since the first is left out below and one must remain to be
  // judged.
  await expect.poll(() => seen.length).toBeGreaterThan(before + 1);
  // one may have been on its way
  for (const frame of seen.slice(before + 1)) expect(frame).toEqual(COVERED);
  expect(note).toHaveBeenLastCalledWith(expect.stringContaining('Your share is hidden'));
  redaction.hide(false);
  await expect.poll(() => seen.at(-1)?.secret).toBeGreaterThan(10_000);
  expect(sound?.enabled).toBe(true);
});

test('a share ends with its capture, and with the first picture that cannot be covered', async () => {
  // Listens for the end before causing it, so the event cannot be missed, then checks that the
  // picture and the sound of the capture have both ended too.
  const ended = async (end: (started: Awaited<ReturnType<typeof share>>) => void) => {
    const started = await share(HERE);
    const heard = new Promise((resolve) => started.track.addEventListener('ended', resolve));
    end(started);
    await heard;
    expect([started.screen.picture.readyState, started.screen.sound.readyState]).toEqual(['ended', 'ended']);
    return started;
  };
  const closed = await ended(({ screen }) => screen.picture.stop());
  expect(closed.failed).not.toHaveBeenCalled();

  // Covers are laid with fillRect, so from the moment it throws no cover can be painted.
  const paint = vi.spyOn(CanvasRenderingContext2D.prototype, 'fillRect');
  onTestFinished(() => paint.mockRestore());
  // With the screen frozen, it is the moved box that asks for a new painting, not a new frame. The
  // share has to end on that as well, and to report it just once.
  const broken = await ended(({ screen, desktop }) => {
    screen.freeze(true);
    paint.mockImplementation(() => {
      throw new Error('No paint.');
    });
    desktop.change(box(THERE));
  });
  expect([most(broken.seen), broken.failed.mock.calls.length]).toEqual([0, 1]);
});

test('nothing is shared when the desktop does not answer, or a box would have to follow a window', async () => {
  const silent = prepare();
  silent.desktop.bridge.redactionBegin = () => Promise.reject(new Error('No desktop.'));
  await expect(silent.source.start()).rejects.toThrow('No desktop.');
  // The desktop is asked before the capture starts, so its refusal leaves nothing captured.
  expect(silent.plain.start).not.toHaveBeenCalled();

  const single = prepare(HERE);
  single.desktop.change({ source: { kind: 'window', captureId: 'window:1:0' } });
  await expect(single.source.start()).rejects.toThrow('cannot follow a single app');
  // Here the capture had already begun when the plan was refused. The rejected start leaves it to
  // stop() to end the tracks.
  single.source.stop();
  expect(single.screen.picture.readyState).toBe('ended');
});
