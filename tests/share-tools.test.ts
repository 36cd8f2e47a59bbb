/*
 * Checks screen sharing from both ends: the frames a viewer receives are counted point by point,
 * and the sharer's own display is read back to see boxes, frames and drawings. Magenta painted by
 * the tests marks what must stay out of the picture or has to come into it. The helpers that start
 * callers register their closing with the running test, so they have to be called from within one.
 * Most places are fixed coordinates on a display of 1600 x 1000. The last test needs no such
 * display: it reads the drawings from the address that the sharer's program writes into a file.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, expect, inject, onTestFinished, test } from 'vitest';
import type { Rect, ShareAreaMode } from '../lib/desktop-bridge.ts';
import { type Caller, callEachOther, startCaller } from '../testing/caller.ts';
import { drawsAcross, drawsUntil } from '../testing/drawing.ts';
import { useOwnDisplay } from '../testing/own-display.ts';
import { click, countChanges, isWithin, openScreen, startOther, xdotool } from '../testing/screen.ts';
import { startStun } from '../testing/stun.ts';

/**
 * One server serves all the tests here. It has to be up first, as both helpers hand its address to
 * the callers they start.
 */
const stun = await startStun();
afterAll(stun.close);
useOwnDisplay();
/** Other systems have no such displays. */
const testOnScreen = test.runIf(process.platform === 'linux');

/** Starts a caller whose program is on the screen, so that they can share it. */
async function sharer(source: string | null, shareArea: ShareAreaMode = 'frame'): Promise<Caller> {
  // The flag picks a source by its title, such as 'Entire screen' or the name of a window, so that
  // no one has to answer the engine's question. In 'preview' the program runs without a screen.
  const started = await startCaller({
    relay: inject('relay'),
    stun: stun.url,
    headless: shareArea === 'preview',
    shareArea,
    // null: they choose in the engine's list
    extraFlags: source === null ? [] : [`--auto-select-desktop-capture-source=${source}`],
  });
  onTestFinished(started.close);
  return started;
}

async function viewer(): Promise<Caller> {
  const started = await startCaller({ relay: inject('relay'), stun: stun.url });
  onTestFinished(started.close);
  return started;
}

/** Counts the magenta points in each frame that a viewer receives: the part of the screen that viewers may not see. */
async function watchShare(person: Caller) {
  // The width is 0 until the first picture is known, and undefined while there is no video at all;
  // neither is above 0, so the poll waits through both.
  await expect.poll(() => person.evaluate(`document.querySelector('.shared-screen video')?.videoWidth > 0`)).toBe(true);
  // The outer braces keep the constants out of the page's globals, while counts and sizes are put
  // there for later calls to read. A clone of the track is read, so the video itself plays on.
  // Each frame is closed as soon as it is drawn, because frames left open can hold up the stream.
  // Video compression shifts colours, hence limits instead of equality: pure magenta is 255, 0,
  // 255 and passes 'above 150, below 90, above 150' with room to spare.
  await person.evaluate(`{
    const [track] = document.querySelector('.shared-screen video').srcObject.getVideoTracks();
    const pen = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true });
    globalThis.counts = [];
    globalThis.sizes = new Set();
    void new MediaStreamTrackProcessor({ track: track.clone() }).readable.pipeTo(new WritableStream({
      write(frame) {
        const [width, height] = [frame.displayWidth, frame.displayHeight];
        Object.assign(pen.canvas, { width, height });
        pen.drawImage(frame, 0, 0);
        frame.close();
        const { data } = pen.getImageData(0, 0, width, height);
        let count = 0;
        for (let at = 0; at < data.length; at += 4) if (data[at] > 150 && data[at + 1] < 90 && data[at + 2] > 150) count++;
        counts.push(count);
        sizes.add(width + ' x ' + height);
      },
    }));
  }`);
  return {
    counts: () => person.evaluate<number[]>('counts'),
    latest: () => person.evaluate<number>('counts.at(-1)'),
    // A Set would not survive the way out of the page, so it is spread into an array.
    sizes: () => person.evaluate<string[]>('[...sizes]'),
  };
}

/**
 * Lies well inside the area in which the test looks for the box, 620 to 980 across and 390 to 610
 * down. It therefore has to stay covered when the box moves 20 to the right and 10 down.
 */
const SECRET = { x: 660, y: 450, width: 280, height: 120 };
const MAGENTA = 0xff00ff;

testOnScreen('viewers see black below a box, wherever the sharer drags it, until the sharer removes it', async () => {
  const [ann, ben] = await Promise.all([sharer('Entire screen'), viewer()]);
  const screen = await openScreen();
  await callEachOther(ann, ben);
  await ann.clicks('More call controls');
  await ann.clicks('Hide part of the screen');
  const before = await screen.read();
  await expect
    .poll(async () =>
      countChanges(before, await screen.read(), (at) => isWithin(at, { x: 620, y: 390, width: 360, height: 220 })),
    )
    .toBeGreaterThan(0);
  // Painted once the box is there and before the share starts, so that no frame can rightly
  // contain magenta.
  screen.paint(SECRET, MAGENTA);
  await ann.clicks('Screen share');
  const share = await watchShare(ben);
  // Some frames have to arrive before the drag, so that the counts cover the time before, during
  // and after it.
  await expect.poll(async () => (await share.counts()).length).toBeGreaterThan(10);

  const place = () =>
    ann.evaluate<Rect>(
      `quendleDesktop.redactionState().then(({ boxes: [box] }) => ({ x: box.bounds.x, y: box.bounds.y }))`,
    );
  const { x, y } = await place();
  // The pointer takes hold at 700, 405 and moves in ten steps of 2 and 1 to 720, 415, which is why
  // the box is expected 20 further right and 10 further down.
  await xdotool('mousemove', '700', '405', 'mousedown', '1');
  for (let step = 1; step <= 10; step++) await xdotool('mousemove', `${700 + 2 * step}`, `${405 + step}`);
  // the hand has gone elsewhere before a busy program hears of any of this
  await xdotool('mouseup', '1', 'mousemove', '1500', '900');
  await expect.poll(place).toEqual({ x: x + 20, y: y + 10 });
  // A box that still followed the pointer after the button was released would by now be on its way
  // to 1500, 900.
  await pause(1000);
  expect(await place()).toEqual({ x: x + 20, y: y + 10 });
  // The highest count of all frames so far: a single frame that let magenta through during the
  // drag is enough to fail.
  expect(Math.max(...(await share.counts()))).toBe(0);
  expect(await share.sizes()).toContain('1600 x 1000');
  await click(958, 415); // its own button removes it
  // The area has 280 * 120 = 33600 points, and more than 30240 must arrive as magenta; the rest
  // allows for edges blurred by compression.
  await expect.poll(share.latest).toBeGreaterThan(SECRET.width * SECRET.height * 0.9);
});

testOnScreen('a viewer’s drawing on a shared window shows on the window itself, and follows it', async () => {
  const shared = await startOther('Shared');
  const [ann, ben] = await Promise.all([sharer('Shared'), viewer()]);
  const screen = await openScreen();
  await callEachOther(ann, ben);
  await xdotool('windowactivate', '--sync', shared.id);
  await ann.clicks('Screen share');
  await expect.poll(() => ben.evaluate(`document.querySelector('.shared-screen video')?.videoWidth`)).toBe(700);
  await ben.clicks('Expand screen share from Ann');
  await ben.clicks('Draw');

  // Counts the points on the display that have the colour of the first entry in Ben's legend. The
  // colour is text such as '#4ecbff', which becomes the number 0x4ecbff to compare with a point.
  // While the legend is empty there is no colour, and the count is 0.
  const drawnIn = async (area: Rect) => {
    const colour = await ben.evaluate<string | undefined>(
      `JSON.parse(document.querySelector('#shareViewer .shareMarks').dataset.legend)[0]?.color`,
    );
    const drawn = colour && Number(`0x${colour.slice(1)}`);
    return (await screen.read()).reduce(
      (count, point, at) => (point === drawn && isWithin(at, area) ? count + 1 : count),
      0,
    );
  };
  // A band across the shared window. After the move to 500, 400 the same band is looked for at
  // 500, 630, so 230 below the window's top.
  const middle = { x: 200, y: 380, width: 702, height: 80 };
  await drawsUntil(
    () => drawsAcross(ben),
    async () => (await drawnIn(middle)) > 1000,
  );
  // Drawings fade by themselves. The first ones have to be gone before the window moves, or they
  // could be taken for new ones.
  await expect.poll(() => drawnIn(middle)).toBe(0);
  await xdotool('windowmove', shared.id, '500', '400');
  await pause(500);
  await drawsUntil(
    () => drawsAcross(ben),
    async () => (await drawnIn({ ...middle, x: 500, y: 630 })) > 1000,
  );
  await xdotool('windowminimize', shared.id);
  // Looks at the whole display, since a drawing left behind could be anywhere.
  await expect.poll(() => drawnIn({ x: 0, y: 0, width: 1600, height: 1000 })).toBe(0);
});

/**
 * The order of the keys counts: Object.values gives x, y, width, height, the order in which
 * frameIs reports them.
 */
const ON_SCREEN = { x: 500, y: 300, width: 460, height: 300 };

/** Ann is on a call with Ben, and the frame lies where she wants it. */
async function placeFrame(source: string | null) {
  const [ann, ben] = await Promise.all([sharer(source), viewer()]);
  await callEachOther(ann, ben);
  // Keeps the window that the page opens as the global 'frame', through which later steps reach
  // its buttons. This has to come before the click that opens it.
  await ann.evaluate(`{
    const open = window.open;
    window.open = (...args) => (globalThis.frame = open.apply(window, args));
  }`);
  await ann.clicks('More call controls');
  await ann.clicks('Share an area');
  // Source text and not an element, so each use looks for the button afresh. It finds nothing as
  // long as the button is disabled.
  const start = `[...frame.document.querySelectorAll('button')].find((each) => each.textContent === 'Start sharing' && !each.disabled)`;
  await expect.poll(() => ann.evaluate(`globalThis.frame && Boolean(${start})`)).toBe(true);
  await ann.evaluate(`quendleDesktop.shareAreaAction('bounds', ${JSON.stringify(ON_SCREEN)})`);
  const frameIs = () => ann.evaluate<number[]>('[frame.screenX, frame.screenY, frame.outerWidth, frame.outerHeight]');
  await expect.poll(frameIs).toEqual(Object.values(ON_SCREEN));
  // A missing button gives undefined and a disabled one true, so the poll waits for one that can
  // be used. The click is a real one on the display: a button at 12, 8 in the frame is clicked at
  // 500 + 12 + 20 = 532 and 300 + 8 + 10 = 318. This holds only while the frame lies at ON_SCREEN.
  async function presses(name: string): Promise<void> {
    const button = `[...frame.document.querySelectorAll('button')].find((each) => [each.textContent, each.ariaLabel].includes('${name}'))`;
    await expect.poll(() => ann.evaluate(`${button}?.disabled`)).toBe(false);
    const { x, y } = await ann.evaluate<Rect>(`${button}.getBoundingClientRect().toJSON()`);
    await click(Math.round(ON_SCREEN.x + x + 20), Math.round(ON_SCREEN.y + y + 10));
  }
  return {
    ann,
    ben,
    frameIs,
    canStart: () => ann.evaluate<boolean>(`Boolean(${start})`),
    presses,
    starts: () => presses('Start sharing'),
  };
}

testOnScreen('viewers get the part of the screen within the frame, and nothing else', async () => {
  const { ben, starts, frameIs } = await placeFrame('Entire screen');
  const screen = await openScreen();
  const { x, y, width, height } = ON_SCREEN;
  // Four strips, 60 wide, close around the frame, so a picture that reached past it on any side
  // would contain magenta.
  for (const top of [y - 60, y + height]) screen.paint({ x: x - 60, y: top, width: width + 120, height: 60 }, MAGENTA);
  for (const left of [x - 60, x + width]) screen.paint({ x: left, y, width: 60, height }, MAGENTA);
  await starts();
  const share = await watchShare(ben);
  await expect.poll(async () => (await share.counts()).length).toBeGreaterThan(5);
  // The opening is smaller than the frame's 460 x 300, by 16 across and 92 down. As the list has
  // one entry, no frame came in another size.
  expect(await share.sizes()).toEqual(['444 x 208']);
  expect(Math.max(...(await share.counts()))).toBe(0);
  expect(await frameIs()).toEqual(Object.values(ON_SCREEN));
  // The counterpart to the zero above: magenta inside the frame does arrive. It covers 100 * 50 =
  // 5000 points, of which more than 4500 must be recognised.
  screen.paint({ x: x + 100, y: y + 100, width: 100, height: 50 }, MAGENTA);
  await expect.poll(share.latest).toBeGreaterThan(4500);
});

testOnScreen('sharer and viewer draw within the frame, which makes way for the window of the call', async () => {
  const { ben, starts, presses } = await placeFrame('Entire screen');
  const screen = await openScreen();
  await starts();
  await expect.poll(() => ben.evaluate(`document.querySelector('.shared-screen video')?.videoWidth > 0`)).toBe(true);
  await ben.clicks('Expand screen share from Ann');
  await ben.clicks('Draw');
  await startOther('Below the frame'); // in which nothing moves
  await pause(500);
  // Taken once the still window has had time to appear, so that later changes in the opening come
  // from drawings.
  const before = await screen.read();
  const hole = { x: 508, y: 352, width: 390, height: 180 };
  const drawn = async () => countChanges(before, await screen.read(), (at) => isWithin(at, hole));
  await drawsUntil(
    () => drawsAcross(ben),
    async () => (await drawn()) > 500,
  );

  await presses('Draw');
  // A stroke from 600, 400 to 800, 420, which lies within the opening.
  async function annDraws(): Promise<void> {
    await xdotool('mousemove', '600', '400', 'mousedown', '1');
    for (let step = 1; step <= 10; step++) await xdotool('mousemove', `${600 + 20 * step}`, '420');
    await xdotool('mouseup', '1');
  }
  // Read from Ben's page, so Ann's name appears there only once her strokes have reached him.
  const authors = () =>
    ben.evaluate<string[]>(
      `JSON.parse(document.querySelector('#shareViewer .shareMarks').dataset.legend).map(({ label }) => label)`,
    );
  await drawsUntil(annDraws, async () => (await authors()).includes('Ann'));

  // Counts the points in the colour of the frame's border on the whole display. The two limits,
  // above 5000 and below 1000, lie far apart, so a few points of that colour elsewhere do not
  // matter.
  const border = async () => (await screen.read()).filter((point) => point === 0x4ecbff).length;
  expect(await border()).toBeGreaterThan(5000);
  await presses('Show Quendle');
  await expect.poll(border).toBeLessThan(1000);
  const other = await startOther('Something else');
  // Quendle may only now come to the front
  const atOther = async () => {
    await xdotool('windowactivate', '--sync', other.id);
    return border();
  };
  await expect.poll(atOther).toBeGreaterThan(5000);
});

testOnScreen(
  'when the sharer chooses a window in place of the screen, nothing is shared, and the frame waits',
  async () => {
    await startOther('Shared');
    const { ann, starts, canStart } = await placeFrame('Shared');
    await starts();
    // Gives a share that should not start the time to show up, before the absence of one is
    // checked.
    await pause(1500);
    await expect.poll(canStart).toBe(true);
    expect(await ann.evaluate(`document.querySelector('.shared-screen')`)).toBeNull();
  },
);

testOnScreen('the engine has room to ask within a small frame', async () => {
  const { ann, starts, frameIs } = await placeFrame(null);
  await starts();
  // The frame starts at 460 x 300 and has to grow for the engine's list, which stays open as no
  // source was chosen beforehand. The slice leaves out the position.
  await expect.poll(async () => (await frameIs()).slice(2)).toEqual([640, 560]);
  // at first it takes no key, which could be one that was meant for another window
  const closesWithEscape = async () => {
    await xdotool('key', 'Escape');
    await pause(1000);
    return ann.evaluate('frame.closed');
  };
  await expect.poll(closesWithEscape).toBe(true);
});

test('where the system itself has to draw, its companion gets the viewers’ drawings on a shared screen', async () => {
  const state = await mkdtemp(join(tmpdir(), 'quendle-companion-'));
  const before = process.env.XDG_STATE_HOME;
  // Set before the sharer starts, so that the program finds it in its environment.
  process.env.XDG_STATE_HOME = state;
  onTestFinished(async () => {
    // Assigning undefined to a variable of the environment would store the text 'undefined', so
    // one that was not set has to be deleted.
    if (before === undefined) delete process.env.XDG_STATE_HOME;
    else process.env.XDG_STATE_HOME = before;
    await rm(state, { recursive: true, maxRetries: 5 });
  });
  const [ann, ben] = await Promise.all([sharer('Entire screen', 'preview'), viewer()]);
  await callEachOther(ann, ben);
  await ann.clicks('Screen share');
  const file = join(state, 'quendle', 'annotations.json');
  // The file does not exist at first; a failed read counts as empty text, and the poll goes on
  // until a token is in it.
  await expect.poll(() => readFile(file, 'utf8').catch(() => '')).toMatch('token');
  const { url, token } = JSON.parse(await readFile(file, 'utf8'));
  const ask = (path: string, options: RequestInit = {}) =>
    fetch(url + path, { ...options, headers: { Authorization: `Bearer ${token}` } });
  const shown = async () => (await ask('/state')).json();
  expect(await shown()).toMatchObject({ kind: 'screen', strokes: [] });

  await expect.poll(() => ben.evaluate(`document.querySelector('.shared-screen video')?.videoWidth > 0`)).toBe(true);
  await ben.clicks('Expand screen share from Ann');
  await ben.clicks('Draw');
  await drawsAcross(ben);
  await expect.poll(async () => (await shown()).strokes.length).toBeGreaterThan(0);
  // The action names the session it is meant for, so that is read from the current state first.
  const { session } = await shown();
  await ask('/action', { method: 'POST', body: JSON.stringify({ session, action: 'stop' }) });
  // Here a failed read gives null, which an empty file would not, so the poll ends when the file
  // is gone.
  await expect.poll(() => readFile(file, 'utf8').catch(() => null)).toBeNull();
  await expect.poll(() => ben.evaluate(`document.querySelector('.shared-screen')`)).toBeNull();
});
