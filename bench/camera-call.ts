import { setTimeout as pause } from 'node:timers/promises';
import { allowedPermissions } from '../desktop/src/origin-policy.ts';
import { type Caller, startCaller } from '../testing/caller.ts';
import { startRelay } from '../testing/relay.ts';
import { startStun } from '../testing/stun.ts';
import { startTestShell, TEST_ORIGIN, type TestShell } from '../testing/test-shell.ts';
import { DESCRIBED, MUTE } from './call.ts';
import { memoryOf, processorTimeOf } from './processes.ts';
import { inNewFolder } from './start.ts';

/** What the engine of one person takes: percent of a processor, and megabytes. */
type Weight = { readonly processor: number; readonly megabytes: number };

/** How each camera is sent, and in which sizes the pictures stand on the screen. */
type Pictures = {
  readonly encoding: RTCRtpEncodingParameters;
  readonly sizes: readonly { readonly width: number; readonly height: number }[];
};

/** By then everybody is connected, and the cameras are sent as the program wants them. */
const SETTLING_MS = 10_000;

/**
 * All have their camera on, and nobody speaks. One person shows their room as it is, then blurred. After that the same pictures
 * travel between empty pages.
 */
export async function weighCameraCall(people: number, seconds: number) {
  const stun = await startStun();
  try {
    const { pictures, ...program } = await inNewFolder((profile) => weighProgram(profile, people, seconds, stun.url));
    return { ...program, bare: await weighBare(people, seconds, stun.url, pictures) };
  } finally {
    await stun.close();
  }
}

async function weighProgram(profile: string, people: number, seconds: number, stun: string) {
  const relay = await startRelay();
  const options = { relay: relay.url, stun };
  const all: Caller[] = [];
  try {
    await chooseNoBlur(await startCaller({ ...options, profile }));
    const weighed = await startCaller({ ...options, profile });
    const host = await startCaller(options);
    all.push(weighed, host);
    while (all.length < people) all.push(await startCaller(options));
    const guests = all.filter((each) => each !== host);

    await host.startsRoom('Ann', 'Choir');
    const link = await host.invites();
    for (const [index, guest] of guests.entries()) await guest.joins(link, `Ben ${index}`);
    await host.clicks('Start call');
    for (const guest of guests) await guest.clicks('Join call');
    for (const each of all) {
      await each.evaluate(MUTE);
      await each.clicks('Camera');
      if (each !== weighed) await chooseEffect(each, 'Off');
    }
    const plain = await weigh(weighed, people, seconds);
    const pictures = await weighed.evaluate<Pictures>(PICTURES);
    await chooseEffect(weighed, 'Blur');
    return { plain, blurred: await weigh(weighed, people, seconds), pictures };
  } finally {
    await Promise.all(all.map(({ close }) => close()));
    await relay.close();
  }
}

/** The first camera begins with the room blurred, and the engine keeps some of the memory for that until it ends. */
async function chooseNoBlur(person: Caller): Promise<void> {
  await person.startsRoom('Ben');
  for (const name of ['Start call', 'Camera']) await person.clicks(name);
  await chooseEffect(person, 'Off');
  await person.close();
}

async function chooseEffect({ clicks }: Caller, effect: 'Off' | 'Blur'): Promise<void> {
  for (const name of ['More call controls', 'Effects…', effect, 'Close Effects']) await clicks(name);
}

async function weighBare(people: number, seconds: number, stun: string, pictures: Pictures): Promise<Weight> {
  const options = { rules: { permissions: allowedPermissions }, grantLocalNetwork: true };
  const all = await Promise.all(Array.from({ length: people }, () => startTestShell(options)));
  try {
    for (const { main, evaluate } of all) {
      await main.load(`${TEST_ORIGIN}/j/`);
      await evaluate(openCamera(pictures));
    }
    for (const [index, each] of all.entries()) {
      for (const other of all.slice(index + 1)) await connect(each, other, stun, pictures);
    }
    return await weigh(all[0] as TestShell, people, seconds);
  } finally {
    await Promise.all(all.map(({ close }) => close()));
  }
}

async function weigh(person: Pick<TestShell, 'shell' | 'evaluate'>, people: number, seconds: number): Promise<Weight> {
  const engine = (await person.shell.engine()) as number;
  await person.evaluate(`(async () => {
    const shown = () => [...document.querySelectorAll('video')].filter(({ videoWidth }) => videoWidth > 0);
    while (shown().length < ${people}) await new Promise(requestAnimationFrame);
  })()`);
  // a glance that only shows that all of this works needs no more
  await pause(Math.min(SETTLING_MS, seconds * 1000));
  const before = processorTimeOf(engine);
  await pause(seconds * 1000);
  return { processor: (100 * (processorTimeOf(engine) - before)) / seconds, megabytes: memoryOf(engine) };
}

const PICTURES = `(() => {
  const senders = opened.filter(({ connectionState }) => connectionState === 'connected').flatMap((each) => each.getSenders());
  const [encoding] = senders.find(({ track }) => track?.kind === 'video').getParameters().encodings;
  const { maxBitrate, maxFramerate, scaleResolutionDownBy } = encoding;
  const sizes = [...document.querySelectorAll('video')].map(({ offsetWidth: width, offsetHeight: height }) => ({ width, height }));
  return { encoding: { maxBitrate, maxFramerate, scaleResolutionDownBy }, sizes };
})()`;

const openCamera = ({ sizes }: Pictures) => `(async () => {
  globalThis.own = await navigator.mediaDevices.getUserMedia({ audio: true, video: true });
  own.getAudioTracks()[0].enabled = false;
  const sizes = ${JSON.stringify(sizes)};
  globalThis.play = (track) => {
    const element = track.kind === 'video' ? Object.assign(document.createElement('video'), sizes.shift()) : new Audio();
    if (track.kind === 'video') document.body.append(element);
    return Object.assign(element, { srcObject: new MediaStream([track]) }).play();
  };
  await play(own.getVideoTracks()[0]);
})()`;

async function connect(one: TestShell, other: TestShell, stun: string, { encoding }: Pictures): Promise<void> {
  const open = `globalThis.bare = new RTCPeerConnection({ iceServers: [{ urls: '${stun}' }], bundlePolicy: 'max-bundle' });
    for (const track of own.getTracks()) bare.addTrack(track, own);
    bare.ontrack = ({ track }) => void play(track);
    ${DESCRIBED}`;
  const limit = `const sender = bare.getSenders().find(({ track }) => track.kind === 'video');
    const parameters = sender.getParameters();
    Object.assign(parameters.encodings[0], ${JSON.stringify(encoding)});
    await sender.setParameters(parameters);`;
  const offer = await one.evaluate<string>(`(async () => { ${open} return described(); })()`);
  const answer = await other.evaluate<string>(`(async () => { ${open}
    await bare.setRemoteDescription(${offer});
    const answer = await described();
    ${limit}
    return answer;
  })()`);
  await one.evaluate(`(async () => {
    await bare.setRemoteDescription(${answer});
    ${limit}
  })()`);
}
