import { startPerson } from '../testing/person.ts';
import { startRelay } from '../testing/relay.ts';
import { startStun } from '../testing/stun.ts';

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
      const program = await join(ben);
      await leave(ben);
      times.push({ program, bare: await connectBare(ann, ben, stun.url) });
    }
    await leave(ann);
    return times;
  } finally {
    await Promise.all([ann.close(), ben.close()]);
    await Promise.all([relay.close(), stun.close()]);
  }
}

/** Gives when the first picture of a video was there. */
const FIRST_PICTURE = `(video) => new Promise((done) => video.requestVideoFrameCallback(() => done(Date.now())))`;

async function join(person: Person): Promise<number> {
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

async function leave({ clicks, evaluate }: Person): Promise<void> {
  await clicks('Leave call');
  await evaluate(`new Promise((done) => setTimeout(done, 500))`);
}

/** What two pages need at least: one description each way, handed over at once. */
async function connectBare(sender: Person, receiver: Person, stunServer: string): Promise<number> {
  const open = `globalThis.bare = new RTCPeerConnection({ iceServers: [{ urls: '${stunServer}' }], bundlePolicy: 'max-bundle' });
    const described = async () => {
      await bare.setLocalDescription();
      while (bare.iceGatheringState !== 'complete') await new Promise((done) => bare.addEventListener('icegatheringstatechange', done, { once: true }));
      return JSON.stringify(bare.localDescription);
    };`;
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
