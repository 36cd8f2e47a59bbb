import { expect, inject, onTestFinished, test } from 'vitest';
import { filesIn, type ProgramFiles } from '../desktop/src/program-files.ts';
import { type Caller, startCaller } from '../testing/caller.ts';
import { DRAWN_PERSON } from '../testing/drawn-person.ts';
import type { PersonOptions } from '../testing/person.ts';
import { PROGRAM_FOLDER } from '../testing/program.ts';
import { startStun } from '../testing/stun.ts';

/** The strongest step between two pixels side by side that was ever seen: in the room on the left, and in the person's face. */
const WATCH = `(() => {
  globalThis.sharpest = { room: 0, face: 0, frames: 0 };
  const ctx = new OffscreenCanvas(320, 240).getContext('2d', { willReadFrequently: true });
  const contrast = (x, y, width) => {
    const { data } = ctx.getImageData(x, y, width, 1);
    return Math.max(...Array.from({ length: width - 1 }, (_, at) => Math.abs(data[at * 4] - data[at * 4 + 4])));
  };
  const watched = new WeakSet();
  // another connection comes with a picture of its own
  (function follow() {
    for (const video of document.querySelectorAll('.media[data-own="false"] video')) {
      if (watched.has(video)) continue;
      watched.add(video);
      video.requestVideoFrameCallback(function look() {
        ctx.drawImage(video, 0, 0, 320, 240);
        sharpest.room = Math.max(sharpest.room, contrast(0, 60, 60));
        for (let y = 50; y < 140; y += 4) sharpest.face = Math.max(sharpest.face, contrast(130, y, 60));
        sharpest.frames += 1;
        video.requestVideoFrameCallback(look);
      });
    }
    requestAnimationFrame(follow);
  })();
})()`;
const SHARP = 50;

/** Ann shows herself to Ben, before a chequerboard. */
async function callWithCamera(ofAnn: Partial<PersonOptions>) {
  const stun = await startStun();
  const start = (more = {}) => startCaller({ relay: inject('relay'), stun: stun.url, ...more });
  const [ann, ben] = await Promise.all([start(ofAnn), start()]);
  onTestFinished(async () => {
    for (const each of [ann, ben]) await each.close();
    await stun.close();
  });
  await ann.startsRoom('Ann', 'Choir');
  await ben.joins(await ann.invites(), 'Ben');
  await ann.sees('2 here');
  await ann.evaluate(DRAWN_PERSON);
  await ann.clicks('Start call');
  await ben.clicks('Join call');
  await ben.sees('On the call with Ann.');
  await ben.evaluate(WATCH);
  return { ann, ben };
}

const sharpest = ({ evaluate }: Caller) =>
  evaluate<{ readonly room: number; readonly face: number; readonly frames: number }>('sharpest');

test('Ben sees Ann and never her room, on a computer without a graphics card too', async () => {
  const { ann, ben } = await callWithCamera({ extraFlags: ['--disable-3d-apis'] });
  await ann.clicks('Camera');
  await expect.poll(async () => (await sharpest(ben)).face).toBeGreaterThan(SHARP);
  expect((await sharpest(ben)).room).toBeLessThan(SHARP);
});

test('when Ann cannot be cut out of the picture, Ben sees a blur alone, and she is told', async () => {
  const built = filesIn(PROGRAM_FOLDER);
  const asked: string[] = [];
  const programFiles: ProgramFiles = {
    async read(name) {
      if (!name.startsWith('web/camera-vision/')) return built.read(name);
      asked.push(name);
      return null;
    },
  };
  const { ann, ben } = await callWithCamera({ programFiles });
  expect(asked).toEqual([]);
  await ann.clicks('Camera');
  await ann.sees('Others see a full blur, not you. Background cut-outs are unavailable.');
  await expect.poll(async () => (await sharpest(ben)).frames).toBeGreaterThan(30);
  const { room, face } = await sharpest(ben);
  expect(Math.max(room, face)).toBeLessThan(SHARP);
  expect(asked).not.toEqual([]);
});
