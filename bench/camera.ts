import { setTimeout as pause } from 'node:timers/promises';
import { leaveAndClose } from '../testing/caller.ts';
import { DRAWN_PERSON } from '../testing/drawn-person.ts';
import { startPerson } from '../testing/person.ts';
import { startRelay } from '../testing/relay.ts';
import { startStun } from '../testing/stun.ts';

/** Pictures of a camera that reach the other side in a second, and for how many milliseconds at most the sender's page did nothing else. */
export type CameraPace = { readonly pictures: number; readonly stall: number };

/** The cut-out has loaded by then, and the connection has found its pace. */
const SETTLING_MS = 5000;

/** On one call, by turns as the camera sees the room and with the room blurred. */
export async function timeCameras(rounds: number, seconds: number) {
  const [relay, stun] = await Promise.all([startRelay(), startStun()]);
  const start = () => startPerson({ relay: relay.url, stun: stun.url });
  const [ann, ben] = await Promise.all([start(), start()]);

  async function paceWith(effect: 'Off' | 'Blur'): Promise<CameraPace> {
    await ann.clicks(effect);
    await pause(SETTLING_MS);
    const [stall, pictures] = await Promise.all([
      ann.evaluate<number>(longestStall(seconds)),
      ben.evaluate<number>(picturesSeen(seconds)),
    ]);
    return { pictures: pictures / seconds, stall };
  }

  try {
    await ann.startsRoom('Ann', 'Choir');
    await ben.joins(await ann.invites(), 'Ben');
    await ann.sees('2 here');
    await ann.evaluate(DRAWN_PERSON);
    await ann.clicks('Start call');
    await ben.clicks('Join call');
    await ann.clicks('Camera');
    for (const name of ['More call controls', 'Effects…']) await ann.clicks(name);
    const paces: { readonly plain: CameraPace; readonly blurred: CameraPace }[] = [];
    for (let round = 0; round < rounds; round++) {
      paces.push({ plain: await paceWith('Off'), blurred: await paceWith('Blur') });
    }
    return paces;
  } finally {
    await Promise.all([ann, ben].map(leaveAndClose));
    await Promise.all([relay.close(), stun.close()]);
  }
}

const longestStall = (seconds: number) => `new Promise((done) => {
  let last = performance.now();
  let longest = 0;
  const end = last + ${seconds * 1000};
  setTimeout(function look() {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
    if (now < end) setTimeout(look);
    else done(longest);
  });
})`;

const picturesSeen = (seconds: number) => `new Promise((done) => {
  let pictures = 0;
  const video = document.querySelector('.media[data-own="false"] video');
  video.requestVideoFrameCallback(function count() {
    pictures += 1;
    video.requestVideoFrameCallback(count);
  });
  setTimeout(() => done(pictures), ${seconds * 1000});
})`;
