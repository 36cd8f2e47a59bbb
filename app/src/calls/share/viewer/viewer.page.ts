/*
 * Runs the share viewer in a real browser with the app's styles, since zoom, panning and drawing
 * depend on measured sizes. Each test opens it over a moving canvas picture, acts by keys, buttons
 * or made-up pointer events, and reads the result from the page or from the points sent. Changes
 * from outside are played by altering the state and then telling the listeners.
 */
import { afterEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '../../../../../testing/page-styles.ts';
import '../../../../../web/styles/calls.css';
import '../../../../../web/styles/share.css';
import type { SharePoint } from '../../../../../lib/calls/signals/share-annotation.ts';
import { systemClock } from '../../../../../lib/flow/clock.ts';
import { createLife } from '../../../../../lib/flow/life.ts';
import { createListeners } from '../../../../../lib/flow/listeners.ts';
import { createMarkPen } from '../marks/mark-pen.ts';
import { createShareMarkStore } from '../marks/mark-store.ts';
import type { ShareView } from '../share-view.ts';
import { openShareViewer } from './open-viewer.ts';

/**
 * Serves as both lives the viewer asks for and goes on through all tests, so each viewer is closed
 * by hand below.
 */
const room = createLife();
afterEach(() => document.querySelector<HTMLDialogElement>('#shareViewer')?.close());

/** A screen of 800 by 400. */
function screen(): MediaProvider {
  const canvas = Object.assign(document.createElement('canvas'), { width: 800, height: 400 });
  const pen = canvas.getContext('2d');
  // A captured canvas gives a new frame only when something is painted, so the painting goes on.
  setInterval(() => pen?.fillRect(Math.random() * 100, 0, 10, 10), 40);
  return canvas.captureStream(30);
}

async function open() {
  await page.viewport(900, 640);
  const changes = createListeners();
  const sent: (readonly SharePoint[])[] = [];
  // Read anew by view and isOver at each call; a change shows once changes.tell() has run.
  const state = { status: 'live' as ShareView['status'], isOver: false };
  // Made once, because the film and the viewer compare pictures by identity.
  const picture = screen();
  const store = createShareMarkStore(systemClock);
  openShareViewer(window, {
    room,
    shown: room,
    onChange: changes.add,
    isOver: () => state.isOver,
    marks: {
      ...store,
      wipe: () => store.clear(),
      openPen: () =>
        createMarkPen({ clock: systemClock, pieceMs: () => 50, send: (points) => sent.push(points), drawn() {} }),
    },
    view: () => ({
      shareId: 'x',
      title: 'Ann’s screen · Choir',
      status: state.status,
      picture: state.status === 'live' ? picture : null,
      owner: { name: 'Ann', camera: null, isSpeaking: false },
    }),
  });
  const viewport = find('.share-viewport');
  // Until the video reports its size, the viewer assumes 1280 by 720, about 1.78. A ratio of 2
  // shows that the real size has arrived.
  await expect.poll(() => place().width / place().height).toBeCloseTo(2);
  return { changes, sent, state, viewport };
}

const find = (selector: string) => document.querySelector(selector) as HTMLElement;
/**
 * Includes the zoom and the shift, unlike offsetWidth.
 */
const place = () => find('.share-viewport > .shared-picture').getBoundingClientRect();
const press = (name: string) => userEvent.click(page.getByRole('button', { name, exact: true }));

test('a shared screen is looked at more closely, and never leaves the window', async () => {
  const { viewport } = await open();
  expect(document.activeElement).toBe(viewport);
  const before = place();
  await userEvent.keyboard('=='); // 1.25 times each
  await expect.poll(() => place().width / before.width).toBeCloseTo(1.5625);
  await userEvent.keyboard('{ArrowLeft}');
  // Keys zoom about the middle, so half of the growth goes out on the left, and the arrow brings
  // 50 pixels back. A picture 800 wide grows to 1250: 225 out, 50 back.
  await expect.poll(() => place().x).toBeCloseTo(before.x - (place().width - before.width) / 2 + 50, 0);
  // These ask for 1000 pixels more, yet the left edge stops at the viewport's.
  for (let times = 0; times < 20; times++) await userEvent.keyboard('{ArrowLeft}');
  expect(place().left).toBeCloseTo(viewport.getBoundingClientRect().left, 0);
  // Twelve steps in all would give about 14.5 times; the level stops at 8.
  for (let times = 0; times < 10; times++) await userEvent.keyboard('=');
  expect(find('.zoom').textContent).toBe('800%');
  expect((find('[aria-label="Zoom in"]') as HTMLButtonElement).disabled).toBe(true);
  await press('Fit to screen');
  expect(place().width).toBeCloseTo(before.width, 0);
});

test('what is drawn goes out by its place on the picture, however large that is', async () => {
  const { sent, viewport } = await open();
  await userEvent.keyboard('==');
  await press('Draw');
  const { x, y, width, height } = viewport.getBoundingClientRect();
  // A place across the viewport, from 0 to 1, at half its height.
  const spot = (part: number) => ({ pointerId: 1, clientX: x + width * part, clientY: y + height / 2, bubbles: true });
  const setCapture = viewport.setPointerCapture;
  // The real one throws for a pointer id that the browser does not know.
  viewport.setPointerCapture = () => {}; // no such pointer
  viewport.dispatchEvent(new PointerEvent('pointerdown', spot(0.5)));
  viewport.dispatchEvent(new PointerEvent('pointermove', spot(0.75)));
  // Sent by hand, as nothing was captured; it ends the line.
  viewport.dispatchEvent(new PointerEvent('lostpointercapture', spot(0.75)));
  viewport.setPointerCapture = setCapture;
  const [line] = sent;
  // A quarter of the viewport is 0.25 / 1.5625 = 0.16 of the magnified picture, so 0.50 becomes
  // 0.66.
  expect(line?.map((point) => [point.x.toFixed(2), point.y.toFixed(2)])).toEqual([
    ['0.50', '0.50'],
    ['0.66', '0.50'],
  ]);
});

test('a viewer window says that the screen is gone, and closes with the call', async () => {
  const { state, changes } = await open();
  state.status = 'left';
  changes.tell();
  expect(find('.share-status').textContent).toBe('The sharer has left the call.');
  expect(find('.share-camera').textContent).toContain('Share ended');
  // From here on the next change closes the viewer instead of drawing it again.
  state.isOver = true;
  changes.tell();
  expect(document.querySelector('#shareViewer')).toBeNull();
});
