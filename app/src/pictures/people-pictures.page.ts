import { beforeEach, expect, test, vi } from 'vitest';
import { fromBase64 } from '../../../lib/chat/base64.ts';
import { GREY_DOT } from '../../../lib/chat/logo-image-fixture.ts';
import { createLargeRecordStore } from '../../../lib/storage/large-records.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createKeptPictures } from './kept-pictures.ts';
import { createPeoplePictures } from './people-pictures.ts';

const PHOTO = 'https://photos.example/ada.png';
const PIXELS = fromBase64(GREY_DOT.data) as Uint8Array<ArrayBuffer>;
const DAY_MS = 86_400_000;

let devices = 0;
beforeEach(() => document.body.replaceChildren());

function setUp() {
  const clock = createFakeClock();
  const answers: { reply(body?: BodyInit): void; fail(): void }[] = [];
  const load = vi.fn(
    (_: unknown, { signal }: RequestInit = {}) =>
      new Promise<Response>((resolve, reject) => {
        const reply = (body: BodyInit = PIXELS) =>
          resolve(new Response(body, { headers: { 'Content-Type': 'image/png' } }));
        answers.push({ reply, fail: () => reject(new TypeError('Failed to fetch')) });
        signal?.addEventListener('abort', () => reject(signal.reason));
      }),
  );
  let isPublic = true;
  const records = createLargeRecordStore(`pictures-${devices++}-${Math.random()}`).of('', 'pictures');
  const kept = createKeptPictures(records, (_name, work) => work());
  const pictures = createPeoplePictures({ kept, clock, load: load as typeof fetch, mayAsk: () => () => isPublic });
  const show = (address = PHOTO) => {
    const image = document.body.appendChild(new Image(40, 40));
    pictures.at(address)?.(image);
    return image;
  };
  const goPrivate = () => {
    isPublic = false;
  };
  return { clock, answers, load, pictures, show, goPrivate };
}

const asked = (load: ReturnType<typeof setUp>['load'], times: number) =>
  expect.poll(() => load).toHaveBeenCalledTimes(times);
const aMoment = () => new Promise((resolve) => setTimeout(resolve, 100));

test('a picture is asked for once, when it can be seen, and again when it is too old', async () => {
  const { clock, answers, load, pictures, show } = setUp();
  expect(await pictures.kept(PHOTO)).toBeNull();
  const images = Array.from({ length: 10 }, () => show());
  const below = show('https://photos.example/far-below.png');
  below.style.cssText = 'position: absolute; top: 9000px';
  await asked(load, 1);
  expect(load.mock.calls[0]).toMatchObject([PHOTO, { credentials: 'omit', referrerPolicy: 'no-referrer' }]);
  answers[0]?.reply();
  await expect.poll(() => images.every(({ src }) => src.startsWith('blob:'))).toBe(true);

  await expect.poll(() => pictures.kept(PHOTO)).toMatchObject({ size: PIXELS.length });
  const later = show();
  await expect.poll(() => later.src).toMatch(/^blob:/);
  expect(load).toHaveBeenCalledTimes(1);
  await clock.sleep(8 * DAY_MS);
  expect(await pictures.kept(PHOTO)).toBeNull();
  show();
  await asked(load, 2);
});

test('a damaged picture is not kept', async () => {
  const { answers, load, pictures, show } = setUp();
  const isKept = new Promise<void>((resolve) => pictures.onKept(resolve));
  show();
  await asked(load, 1);
  answers[0]?.reply('no pixels');
  await isKept;
  await expect.poll(() => pictures.kept(PHOTO)).toBeNull();
});

test('where a server gives its pictures to pages alone, the page shows it', async () => {
  const { answers, load, show } = setUp();
  const image = show();
  await asked(load, 1);
  answers[0]?.fail();
  await expect.poll(() => image.src).toBe(PHOTO);
});

test('a server that never stops sending is left after a while, and not asked by the page again', async () => {
  const { clock, answers, load, show } = setUp();
  const hanging = () => {
    const image = show();
    image.addEventListener('error', (event) => event.stopImmediatePropagation());
    return image;
  };
  const images = [hanging(), hanging()];
  await asked(load, 1);
  answers[0]?.fail();
  await expect.poll(() => images.map(({ src }) => src)).toEqual([PHOTO, PHOTO]);
  images[1]?.setAttribute('src', 'data:,another');
  await clock.pass(8000);
  expect(images.map(({ src }) => src)).toEqual(['', 'data:,another']);

  const later = show();
  await asked(load, 2);
  answers[1]?.fail();
  await aMoment();
  expect(later.src).toBe('');
});

test.each(['signs out', 'leaves public servers'])('no server is asked any more once the person %s', async (what) => {
  const { answers, load, show, pictures, goPrivate } = setUp();
  const images = [show(), show('https://photos.example/ben.png')];
  await asked(load, 2);
  const waiting = document.createElement('img');
  const fill = pictures.at('https://photos.example/cleo.png');
  if (what === 'signs out') pictures.stop();
  else {
    goPrivate();
    for (const { fail } of answers) fail();
  }
  document.body.append(waiting);
  fill?.(waiting);
  await aMoment();
  expect([...images, waiting].map(({ src }) => src)).toEqual(['', '', '']);
  expect(load).toHaveBeenCalledTimes(2);
});

test('an address with a password, or of no web server, reaches no image', () => {
  const { pictures } = setUp();
  for (const address of ['https://ann:secret@photos.example/1.png', 'data:image/png,x', 'javascript:1', 'photo.png']) {
    expect(pictures.at(address)).toBeNull();
  }
});
