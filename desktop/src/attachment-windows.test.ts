import { beforeEach, expect, test } from 'vitest';
import { ORIGIN } from '../../lib/config/endpoints.ts';
import { attachmentAddress } from './attachment-media.ts';
import { AttachmentWindows } from './attachment-windows.ts';
import type { Viewer, ViewerOptions } from './shell/shell.ts';

type Event = 'closed' | 'gone' | 'navigate';

/** The events of a window, and the number of its listeners. */
function emitter() {
  const listeners = new Set<{ event: string; listener: () => void }>();
  return {
    listeners,
    on(event: string, listener: () => void) {
      const entry = { event, listener };
      listeners.add(entry);
      return () => void listeners.delete(entry);
    },
    happens(event: Event) {
      for (const each of [...listeners]) if (each.event === event) each.listener();
    },
  };
}

const picture = { name: 'A cat & a dog.png', type: 'image/png', kind: 'image', size: 4 };
const bytes = Uint8Array.of(1, 2, 3, 4);
const id = (n: number) => String(n).padStart(64, '0');

let page: ReturnType<typeof emitter>;
let viewers: (ViewerOptions & ReturnType<typeof emitter> & { open: boolean })[];
let opening: (viewer: Viewer) => Promise<Viewer>;
let windows: AttachmentWindows;

beforeEach(() => {
  page = emitter();
  viewers = [];
  opening = async (viewer) => viewer;
  let next = 0;
  windows = new AttachmentWindows({
    openViewer(options) {
      const viewer = { ...options, ...emitter(), open: true };
      const close = () => {
        if (!viewer.open) return;
        viewer.open = false;
        viewer.happens('closed');
      };
      viewers.push(viewer);
      return opening({ close, on: viewer.on });
    },
    randomId: () => id(next++),
    answerPageRequest: async ({ url }) => ({ status: 200, headers: { url } }),
  });
});

const openViewers = () => viewers.map(({ open }) => open);

test('an attachment is written to its id and shown in a window of its own', async () => {
  expect(await windows.begin(page, picture)).toBe(id(0));
  const [viewer] = viewers;
  expect(viewer?.title).toBe(picture.name);
  expect(viewer?.url).toBe(`${ORIGIN}/j/attachment-frame.html#id=${id(0)}&kind=image&name=A+cat+%26+a+dog.png`);

  const media = viewer?.answer({ url: attachmentAddress(id(0)), method: 'GET' });
  expect(windows.write(page, id(0), bytes, true)).toBe(true);
  expect((await media)?.body).toEqual(Buffer.from(bytes));
  expect(windows.write(page, id(0), bytes, true), 'a write too many leaves the window open').toBe(false);
  expect(openViewers()).toEqual([true]);

  const script = `${ORIGIN}/j/attachment-frame.js`;
  expect(await viewer?.answer({ url: script, method: 'GET' })).toEqual({ status: 200, headers: { url: script } });
  for (const url of [`${ORIGIN}/j/`, 'https://example.org/', 'http://attachment.invalid/']) {
    expect((await viewer?.answer({ url, method: 'GET' }))?.status).toBe(404);
  }
});

test('a refused write closes the window', async () => {
  await windows.begin(page, picture);
  expect(windows.write(page, id(0), new Uint8Array(5), false)).toBe(false);
  expect(openViewers()).toEqual([false]);
  expect(windows.close(page, id(0))).toBe(false);
});

test('no page can write to another page’s attachment', async () => {
  const other = emitter();
  await windows.begin(page, picture);
  expect(windows.write(other, id(0), bytes, true)).toBe(false);
  expect(windows.close(other, id(0))).toBe(false);
  expect(windows.closeOwner(other)).toBe(0);
  expect(openViewers()).toEqual([true]);
  expect(windows.close(page, id(0))).toBe(true);
  expect(openViewers()).toEqual([false]);
});

test('a page can have so many viewer windows, and so many bytes in them', async () => {
  expect(await windows.begin(page, { ...picture, size: 0 })).toBeNull();
  const half = { ...picture, size: 256 * 1024 * 1024 };
  const begun = await Promise.all([half, half, picture].map((metadata) => windows.begin(page, metadata)));
  expect(begun).toEqual([id(0), id(1), null]);
  windows.close(page, id(0));
  for (let i = 2; i < 9; i++) expect(await windows.begin(page, picture)).toBe(id(i));
  expect(await windows.begin(page, picture)).toBeNull();
  expect(await windows.begin(emitter(), picture)).toBe(id(9));
  windows.closeAll();
  expect(openViewers()).toEqual(Array(10).fill(false));
});

test.each<Event>(['closed', 'gone', 'navigate'])('all windows of a page close on its event "%s"', async (event) => {
  const other = emitter();
  for (const owner of [page, page, other]) await windows.begin(owner, picture);
  page.happens(event);
  expect(openViewers()).toEqual([false, false, true]);
  expect([page.listeners.size, other.listeners.size]).toEqual([0, 3]);
  expect(await windows.begin(page, picture), 'the next page starts afresh').toBe(id(3));
});

test.each<Event>(['closed', 'gone'])('an attachment ends with its window: %s', async (event) => {
  await windows.begin(page, picture);
  viewers[0]?.happens(event);
  expect(windows.write(page, id(0), bytes, true)).toBe(false);
  expect(page.listeners.size).toBe(0);
});

test('a window may open later than the page needs to write, or not at all', async () => {
  let open = () => {};
  let fail = () => {};
  opening = (viewer) =>
    new Promise((resolve, reject) => {
      open = () => resolve(viewer);
      fail = () => reject(new Error('The target is gone'));
    });
  await windows.begin(page, picture);
  expect(windows.write(page, id(0), bytes, true)).toBe(true);
  windows.close(page, id(0));
  open();
  await new Promise(setImmediate);
  expect(openViewers(), 'nobody wants it any more').toEqual([false]);

  await windows.begin(page, picture);
  fail();
  await new Promise(setImmediate);
  expect(windows.write(page, id(1), bytes, true)).toBe(false);

  opening = () => Promise.reject(new Error('The browser engine is gone'));
  expect(await windows.begin(page, picture)).toBeNull();
});
