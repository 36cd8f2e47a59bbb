import { expect, test } from 'vitest';
import type { ShareAnnotation, SharePoint } from '../../../../../lib/calls/signals/share-annotation.ts';
import { createListeners } from '../../../../../lib/flow/listeners.ts';
import { createFakeClock } from '../../../../../testing/fake-clock.ts';
import { FrameCount, PUBLIC_RELAY } from '../../../../../testing/relay-limits.ts';
import type { OpenRoom } from '../../../open/open-room.ts';
import { followCallMarks, type MarkedCall } from './call-marks.ts';
import { colourAuthors, MARK_COLOURS } from './mark-colours.ts';
import { createMarkPace } from './mark-pace.ts';
import { createMarkPen } from './mark-pen.ts';
import { createShareMarkStore } from './mark-store.ts';

const ann = { key: 'ann', label: 'Ann' };
const points = [
  { x: 0, y: 0 },
  { x: 1, y: 1 },
];
const stroke = (strokeId: string, shareId = 'screen') => ({ op: 'stroke', shareId, strokeId, points }) as const;

test('each member draws in a colour of their own, as long as there are enough', () => {
  const colours = (authors: readonly string[]) => authors.map((each) => colourAuthors(authors).get(each));
  expect(colours(['ann', 'ben', 'cem', 'dee'])).toEqual(['#c792ea', '#ffd447', '#5ec8ff', '#ff6b9d']);
  const eight = Array.from({ length: 8 }, (_, index) => `person ${index}`);
  expect(new Set(colours(eight.slice(0, 7)))).toEqual(new Set(MARK_COLOURS));
  expect(new Set(colours(eight)).size).toBe(7);
});

test('a mark fades and goes, also when the time of day is set back', async () => {
  const clock = createFakeClock();
  const store = createShareMarkStore(clock);
  let told = 0;
  store.onChange(() => told++);
  store.remember(stroke('one'), ann);
  store.remember(stroke('one'), ann);
  clock.setBack(3_600_000);
  const alphas = () => store.on('screen').map(({ alpha }) => alpha);
  await clock.pass(1999);
  expect(alphas()).toEqual([1]);
  await clock.pass(501);
  expect(alphas()).toEqual([0.5]);
  await clock.pass(500);
  expect(alphas()).toEqual([]);
  const before = told;
  await clock.pass(10_000);
  expect(told).toBe(before); // nothing is drawn any more
});

test('a member who draws without end fills no memory, and wiping one screen leaves the others alone', () => {
  const store = createShareMarkStore(createFakeClock());
  for (let index = 0; index < 200; index++) store.remember(stroke(`${index}`), ann);
  expect([store.on('screen').length, store.on('screen')[0]?.strokeId]).toEqual([100, '100']);
  store.remember(stroke('other', 'of Ben'), ann);
  store.remember({ op: 'clear', shareId: 'screen', strokeId: '' }, ann);
  expect([store.on('screen').length, store.on('of Ben').length]).toEqual([0, 1]);
  for (let index = 0; index < 16; index++) store.remember(stroke('one', `${index}`), ann);
  expect([store.on('of Ben').length, store.on('0').length]).toEqual([0, 1]);
});

/** Ann looks at Ben's screen, and draws on it. */
function lookAtShare() {
  const clock = createFakeClock();
  const heard = createListeners('test');
  const sent: ShareAnnotation[] = [];
  let tracks: readonly { readonly trackId: string }[] = [];
  /** The room hears how Ben's screen is called now. */
  function name(...trackIds: readonly string[]): void {
    tracks = trackIds.map((trackId) => ({ trackId }));
    heard.tell();
  }
  const session = {
    participant: 'ann',
    participants: () => [
      { participant: 'ann', name: 'Ann', tracks: [] },
      { participant: 'ben', name: 'Ben', tracks },
    ],
    chat: { messages: () => [] },
    onChange: heard.add,
  };
  const room = { session, page: { clock }, onClose() {} } as unknown as OpenRoom;
  const mesh = {
    onAnnotation: () => () => {},
    publishAnnotation: (annotation: ShareAnnotation) => sent.push(annotation),
  };
  const call = { own: { mesh }, share: { tracks: [] }, onChange: () => () => {} } as unknown as MarkedCall;
  const marks = followCallMarks(room, call);
  const pen = marks.openPen(() => tracks[0]?.trackId ?? 'seen here');
  const drawLine = () => {
    pen.begin({ x: 0, y: 0 });
    pen.move({ x: 1, y: 1 });
    pen.end();
  };
  return { clock, sent, marks, name, drawLine };
}

test('what a member draws on a screen before its owner has named it in the room reaches the others once it is named', async () => {
  const { clock, sent, marks, name, drawLine } = lookAtShare();
  drawLine();
  name();
  expect([sent, marks.on('seen here').length]).toEqual([[], 1]);
  await clock.pass(1000);
  name('named');
  name('named');
  expect(sent).toMatchObject([{ op: 'stroke', shareId: 'named', points }]);

  // the others would be surprised by a line that was drawn long ago
  await clock.pass(6000);
  name();
  drawLine();
  await clock.pass(6000);
  name('later');
  expect(sent).toHaveLength(1);
});

test('a line on a screen that is shared again reaches the others, though the room still has the name of the share before', async () => {
  const { clock, sent, name, drawLine } = lookAtShare();
  name('first');
  drawLine();
  await clock.pass(1000);
  name();
  name('second');
  name('second');
  const [line, again] = sent;
  expect([sent.length, line?.shareId, again]).toEqual([2, 'first', { ...line, shareId: 'second' }]);
  await clock.pass(6000);
  name('third');
  expect(sent).toHaveLength(2);
});

function openPen(pieceMs = () => 50) {
  const clock = createFakeClock();
  const sent: (readonly SharePoint[])[] = [];
  const pen = createMarkPen({ clock, pieceMs, send: (piece) => sent.push(piece), drawn() {} });
  const draw = (count: number) => {
    pen.begin({ x: 0, y: 0 });
    for (let index = 1; index < count; index++) pen.move({ x: index / 400, y: 0 });
  };
  return { clock, sent, pen, draw };
}

test('a line goes out in pieces that join, the first of them at once', async () => {
  const { clock, sent, pen, draw } = openPen();
  draw(300);
  pen.end();
  expect(sent.map(({ length }) => length)).toEqual([2, 128, 128, 45]);
  for (const [index, piece] of sent.slice(1).entries()) expect(piece[0]).toEqual(sent[index]?.at(-1));

  sent.length = 0;
  draw(1);
  pen.end();
  expect(sent).toEqual([]); // a press is no line
  draw(3);
  await clock.pass(50);
  pen.move({ x: 0.5, y: 0 });
  pen.move({ x: 0.501, y: 0 }); // a trembling hand
  pen.end();
  expect(sent.map(({ length }) => length)).toEqual([2, 3]);
});

test('a member who draws for a minute, for one or for many, stays below what relays take', async () => {
  for (const devices of [1, 8]) {
    const clock = createFakeClock(0, async () => {});
    const pace = createMarkPace(clock);
    expect(pace.pieceMs()).toBe(50);
    const relay = new FrameCount(0);
    while (clock.steadyMs() < 60_000) {
      pace.sent(devices);
      for (let told = 0; told < devices; told++) {
        // half of it is for everything else that this device says
        expect(relay.add(clock.steadyMs() / 1000)).toBeLessThan(PUBLIC_RELAY.framesAMinute / 2);
      }
      await clock.pass(pace.pieceMs());
    }
  }
});
