import { setTimeout as pause } from 'node:timers/promises';
import { leaveAndClose } from '../testing/caller.ts';
import { startPerson } from '../testing/person.ts';
import { startRelay } from '../testing/relay.ts';
import { startStun } from '../testing/stun.ts';
import { processorTimeOf } from './processes.ts';

/** Milliseconds from the press of "Join call" to the first picture of the other's camera, and with a bare connection. */
export type CallTime = { readonly program: number; readonly bare: number };

type Person = Awaited<ReturnType<typeof startPerson>>;

/** One person is on a call with their camera on. Another one joins again and again. */
export async function timeCalls(runs: number): Promise<readonly CallTime[]> {
  const [relay, stun] = await Promise.all([startRelay(), startStun()]);
  const start = () => startPerson({ relay: relay.url, stun: stun.url });
  const [ann, ben] = await Promise.all([start(), start()]);
  try {
    await ann.startsRoom('Ann', 'Choir');
    await ben.joins(await ann.invites(), 'Ben');
    await ann.clicks('Start call');
    await ann.clicks('Camera');
    const times: CallTime[] = [];
    for (let run = 0; run < runs; run++) {
      await ben.sees('Join call');
      const program = await joinCall(ben);
      await leaveCall(ben);
      times.push({ program, bare: await connectBare(ann, ben, stun.url) });
    }
    return times;
  } finally {
    await Promise.all([ann, ben].map(leaveAndClose));
    await Promise.all([relay.close(), stun.close()]);
  }
}

/** How much of a processor all programs of a call take together while nobody speaks or shows anything, and with bare connections. */
export async function weighCall(people: number, seconds: number): Promise<CallTime> {
  const [relay, stun] = await Promise.all([startRelay(), startStun()]);
  const all = await Promise.all(
    Array.from({ length: people }, () => startPerson({ relay: relay.url, stun: stun.url })),
  );
  const [first, ...others] = all as [Person, ...Person[]];
  const engines = (await Promise.all(all.map(({ shell }) => shell.engine()))) as number[];
  const used = () => engines.reduce((sum, engine) => sum + processorTimeOf(engine), 0);
  async function weigh(): Promise<number> {
    await pause(SETTLING_MS);
    const before = used();
    await pause(seconds * 1000);
    return (100 * (used() - before)) / seconds;
  }

  try {
    await first.startsRoom('Ann', 'Choir');
    const link = await first.invites();
    for (const [index, other] of others.entries()) await other.joins(link, `Ben ${index}`);
    await first.clicks('Start call');
    for (const other of others) await other.clicks('Join call');
    for (const each of all) await each.evaluate(MUTE);
    const program = await weigh();
    await Promise.all(all.map(({ clicks }) => clicks('Leave call')));
    for (const [index, each] of all.entries()) {
      for (const other of all.slice(index + 1)) await connectBareSound(each, other, stun.url);
    }
    return { program, bare: await weigh() };
  } finally {
    await Promise.all(all.map(({ close }) => close()));
    await Promise.all([relay.close(), stun.close()]);
  }
}

/** Once the microphone is on, which begins by itself. */
export const MUTE = `(async () => {
  const button = () => document.querySelector('#toggleMic[data-on=true]');
  while (!button()) await new Promise(requestAnimationFrame);
  button().click();
})()`;

/** Everybody is connected by then, and nothing of the beginning counts. */
const SETTLING_MS = 8000;

async function connectBareSound(one: Person, other: Person, stunServer: string): Promise<void> {
  const open = `globalThis.silence ??= await navigator.mediaDevices.getUserMedia({ audio: true });
    for (const track of silence.getTracks()) track.enabled = false;
    const bare = new RTCPeerConnection({ iceServers: [{ urls: '${stunServer}' }] });
    (globalThis.bares ??= []).push(bare);
    bare.addTrack(silence.getTracks()[0], silence);
    bare.ontrack = ({ track }) => void Object.assign(new Audio(), { srcObject: new MediaStream([track]) }).play();
    ${DESCRIBED}`;
  const offer = await one.evaluate<string>(`(async () => { ${open} return described(); })()`);
  const answer = await other.evaluate<string>(`(async () => { ${open}
    await bare.setRemoteDescription(${offer});
    return described();
  })()`);
  await one.evaluate(`bares.at(-1).setRemoteDescription(${answer})`);
}

/** Of the connection `bare`, with all its addresses. */
export const DESCRIBED = `const described = async () => {
  await bare.setLocalDescription();
  while (bare.iceGatheringState !== 'complete') await new Promise((done) => bare.addEventListener('icegatheringstatechange', done, { once: true }));
  return JSON.stringify(bare.localDescription);
};`;

/** Gives when the first picture of a video was there. */
const FIRST_PICTURE = `(video) => new Promise((done) => video.requestVideoFrameCallback(() => done(Date.now())))`;

/** Gives the milliseconds from the press to the first picture of somebody else. */
export async function joinCall(person: Person): Promise<number> {
  const seen = person.evaluate<number>(`(async () => {
    const pressed = new Promise((done) => addEventListener('click', () => done(Date.now()), { capture: true, once: true }));
    const began = await pressed;
    for (;;) {
      const video = document.querySelector('.media[data-own="false"] video');
      if (video) return (await (${FIRST_PICTURE})(video)) - began;
      await new Promise(requestAnimationFrame);
    }
  })()`);
  await person.clicks('Join call');
  return seen;
}

export async function leaveCall({ clicks, evaluate }: Person): Promise<void> {
  await clicks('Leave call');
  await evaluate(`new Promise((done) => setTimeout(done, 500))`);
}

/** What two pages need at least: one description each way, handed over at once. */
async function connectBare(sender: Person, receiver: Person, stunServer: string): Promise<number> {
  const open = `globalThis.bare = new RTCPeerConnection({ iceServers: [{ urls: '${stunServer}' }], bundlePolicy: 'max-bundle' });
    ${DESCRIBED}`;
  const prepared = `globalThis.camera ??= await navigator.mediaDevices.getUserMedia({ video: true });`;
  await sender.evaluate(`(async () => { ${prepared} })()`);
  const began = Date.now();
  const offer = await sender.evaluate<string>(`(async () => { ${open}
    bare.addTrack(camera.getTracks()[0], camera);
    return described();
  })()`);
  const answer = await receiver.evaluate<string>(`(async () => { ${open}
    globalThis.seen = new Promise((done) => {
      bare.ontrack = ({ track }) => {
        const video = document.createElement('video');
        video.muted = true;
        video.srcObject = new MediaStream([track]);
        void video.play();
        document.body.append(video);
        (${FIRST_PICTURE})(video).then(done).finally(() => video.remove());
      };
    });
    await bare.setRemoteDescription(${offer});
    return described();
  })()`);
  await sender.evaluate(`bare.setRemoteDescription(${answer})`);
  const seen = await receiver.evaluate<number>('seen');
  for (const { evaluate } of [sender, receiver]) await evaluate('bare.close()');
  return seen - began;
}
