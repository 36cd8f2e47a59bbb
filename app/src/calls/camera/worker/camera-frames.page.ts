import { expect, test } from 'vitest';
import { createFakeClock } from '../../../../../testing/fake-clock.ts';
import type { CameraChoices } from '../camera-orders.ts';
import { followCamera } from './camera-frames.ts';

const SEEN: CameraChoices = {
  mode: 'off',
  strength: 0.6,
  background: 'slate',
  fish: false,
  framing: false,
  facePrivacy: 'off',
};

/** What goes out and what the page hears, in its order. */
function start() {
  const clock = createFakeClock();
  const events: string[] = [];
  let camera: ReadableStreamDefaultController<VideoFrame> | undefined;
  let time = 0;
  const frames = new ReadableStream<VideoFrame>({
    start(controller) {
      camera = controller;
    },
  });
  const out = new WritableStream<VideoFrame>({
    async write({ displayWidth, format }) {
      // as it came, a frame has the camera's own format
      events.push(`${format === 'I420' ? 'plain' : 'hidden'} ${displayWidth}`);
      await new Promise((resolve) => setTimeout(resolve, 5));
      events.push('sent');
    },
  });
  const take = followCamera(
    { do: 'start', number: 1, choices: SEEN, frames, out },
    {
      clock,
      createCanvas: (width, height) => new OffscreenCanvas(width, height),
      loadSegmenter: () => new Promise(() => {}),
      openBackdrop: () => ({ frame: () => null }),
      report: ({ number, path }) => events.push(`report ${number} ${path}`),
      onFailure: (error) => events.push(`${error}`),
    },
  );
  return {
    clock,
    take,
    /** The camera has another frame, of which this comes. */
    async gives(...expected: readonly string[]): Promise<void> {
      const size = { codedWidth: 64, codedHeight: 48 };
      time += 33_000;
      camera?.enqueue(new VideoFrame(new Uint8Array(64 * 48 * 1.5), { format: 'I420', ...size, timestamp: time }));
      await new Promise((resolve) => setTimeout(resolve, 30));
      await expect.poll(() => events).toEqual(expected);
      events.length = 0;
    },
  };
}

test('a choice holds once a frame made by it has gone out, and the page hears of it then', async () => {
  const { take, gives } = start();
  await gives('plain 64', 'sent', 'report 1 passthrough');
  await gives('plain 64', 'sent');
  take({ do: 'choose', number: 2, choices: { ...SEEN, facePrivacy: 'avatar' } });
  await gives('hidden 64', 'sent', 'report 2 cover');
});

test('an upright picture is the middle of the camera’s, also where it is drawn', async () => {
  const { take, gives } = start();
  take({ do: 'choose', number: 2, choices: { ...SEEN, portrait: true } });
  await gives('plain 18', 'sent', 'report 2 passthrough');
  take({ do: 'choose', number: 3, choices: { ...SEEN, portrait: true, facePrivacy: 'avatar' } });
  await gives('hidden 18', 'sent', 'report 3 cover');
});

test('a hidden window sends one drawn picture a second, and every plain one', async () => {
  const { clock, take, gives } = start();
  take({ do: 'hidden', hidden: true });
  await gives('plain 64', 'sent', 'report 1 passthrough');
  await gives('plain 64', 'sent');
  take({ do: 'choose', number: 2, choices: { ...SEEN, mode: 'blur' } });
  // what finds people begins to load
  await gives('report 1 passthrough', 'hidden 64', 'sent', 'report 2 blur-all');
  await gives();
  await clock.pass(1000);
  await gives('hidden 64', 'sent', 'report 2 blur-all');
});

test('a camera that gives no picture for four seconds has failed', async () => {
  const silent = start();
  await silent.clock.pass(4000);
  await silent.gives('Error: it gave no picture', 'plain 64', 'sent', 'report 1 passthrough');

  const { clock, gives } = start();
  await clock.pass(3999);
  await gives('plain 64', 'sent', 'report 1 passthrough');
  await clock.pass(4000);
  await gives('plain 64', 'sent', 'report 1 passthrough');
});
