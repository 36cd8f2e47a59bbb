/*
 * Follows a shared screen or window from one caller to another: the layout it brings about, the
 * names of those who draw on it, its frame rate while the sharer's program is minimised, and a
 * refusal by the engine. Flags given at the start decide what the engine shares, so no test has to
 * answer its question. What the viewer gets is mostly read from the viewer's own page, by way of
 * small helpers that evaluate source text there.
 */
import { afterAll, expect, inject, onTestFinished, test } from 'vitest';
import { type Caller, callEachOther, startCaller } from '../testing/caller.ts';
import { drawsAcross, drawsUntil } from '../testing/drawing.ts';
import { startStun } from '../testing/stun.ts';

const stun = await startStun();
afterAll(stun.close);

const CHOOSES_SCREEN = ['--auto-select-desktop-capture-source=Entire screen'];
/** The engine shares a window of its own, in which something moves all the time. */
const CHOOSES_FILM = ['--use-fake-ui-for-media-stream', '--use-fake-device-for-media-stream=display-media-type=window'];

async function person(extraFlags: readonly string[] = CHOOSES_SCREEN): Promise<Caller> {
  const started = await startCaller({ relay: inject('relay'), stun: stun.url, extraFlags });
  onTestFinished(started.close);
  return started;
}

const view = ({ evaluate }: Caller) => evaluate<string>(`document.querySelector('#room')?.dataset.layout`);
/**
 * Gives the names in the legend of the marks at a place, and an empty list while there are no
 * marks there.
 */
const marksOn = ({ evaluate }: Caller, place: string) =>
  evaluate<string[]>(
    `JSON.parse(document.querySelector('${place} .shareMarks')?.dataset.legend ?? '[]').map(({ label }) => label)`,
  );

test('Ann shares her screen, and reads who draws on it', async () => {
  const [ann, ben] = await Promise.all([person(), person()]);
  await ann.startsRoom('Ann', 'Choir');
  await ben.joins(await ann.invites(), 'Ben');
  await ann.sees('2 here');
  await ben.clicks('Start call');
  await ann.sees('Ben is calling');

  // she joins the call with it
  await ann.clicks('More');
  await ann.clicks('Share screen');
  await ann.sees('On the call with Ben.');
  await ann.sees('Preview paused while sharing');
  await expect.poll(() => view(ben)).toBe('share');
  await ben.clicks('Expand screen share from Ann');
  await ben.clicks('Draw');
  const bensDrawing = () => drawsAcross(ben);
  await drawsUntil(bensDrawing, async () => (await ann.screen()).includes('Ben is drawing on your screen'));
  // As text, a list with one name is just that name, so this holds for 'Ben' alone and not for
  // 'Ben,Ann'.
  await drawsUntil(bensDrawing, async () => String(await marksOn(ben, '#shareViewer')) === 'Ben');
  // No one draws any more, and the marks have to disappear without help.
  await expect.poll(() => marksOn(ben, '#shareViewer')).toEqual([]);

  await ben.clicks('Close screen-share viewer');
  await ben.clicks('Gallery');
  // Ben's own choice of layout must last while the share goes on; the second gives the page time
  // to switch back if it were going to.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  expect(await view(ben)).toBe('gallery');
  await ann.clicks('Stop screen sharing');
  await expect.poll(() => ben.evaluate(`document.querySelector('.shared-screen')`)).toBeNull();
});

test('a shared window goes on at its rate while the program is minimised', async () => {
  const [ann, ben] = await Promise.all([person(CHOOSES_FILM), person()]);
  await callEachOther(ann, ben);
  await ann.clicks('Screen share');
  await ben.sees('Ann’s screen');
  const wait = (seconds: number) => new Promise((resolve) => setTimeout(resolve, seconds * 1000));
  const frames = () =>
    ben.evaluate<number>(`document.querySelector('.shared-screen video').getVideoPlaybackQuality().totalVideoFrames`);
  // Frames per second as an average over three seconds: 90 more frames than before give 30.
  async function rate(): Promise<number> {
    const before = await frames();
    await wait(3);
    return ((await frames()) - before) / 3;
  }
  await expect.poll(rate).toBeGreaterThan(5);
  // Measured once frames are flowing, as the rate that the minimised program has to keep up with.
  const shown = await rate();
  const page = ann.shell.page();
  const { windowId } = await page.send('Browser.getWindowForTarget');
  await page.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } });
  await expect.poll(() => ann.evaluate('document.visibilityState')).toBe('hidden');
  // An engine may slow down a hidden page only after a while, so measuring at once could miss it.
  await wait(7);
  await expect.poll(async () => (await rate()) / shown).toBeGreaterThan(0.7);
});

test('a caller who may not share is told so, and can go on with the call', async () => {
  const ann = await person(['--auto-reject-capture']);
  await ann.startsRoom('Ann', 'Choir');
  await ann.clicks('Start call');
  await ann.sees('On the call. Just you.');
  await ann.clicks('Screen share');
  await ann.sees('Permission denied');
  // The button must not look switched on when nothing is shared.
  expect(await ann.evaluate(`document.querySelector('#toggleScreen').getAttribute('aria-pressed')`)).toBe('false');
});
