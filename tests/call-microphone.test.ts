import { expect, inject, onTestFinished, test } from 'vitest';
import { type Caller, callEachOther, startCaller } from '../testing/caller.ts';
import { startStun } from '../testing/stun.ts';

async function person(stun: string): Promise<Caller> {
  const started = await startCaller({ relay: inject('relay'), stun });
  onTestFinished(started.close);
  return started;
}

const key = ({ shell }: Caller, type: 'rawKeyDown' | 'keyUp', name: string, modifiers = 0) =>
  shell.page().send('Input.dispatchKeyEvent', { type, key: name, code: name === ' ' ? 'Space' : name, modifiers });

const CTRL = 2;
const isMicOn = ({ evaluate }: Caller) =>
  evaluate<boolean>(`document.querySelector('#toggleMic').dataset.on === 'true'`);

/** How much sound has come in so far. The engine's own microphone beeps each second. */
const soundHeard = ({ evaluate }: Caller) =>
  evaluate<number>(`Promise.all(opened.map((each) => each.getStats())).then((reports) => reports
    .flatMap((report) => [...report.values()])
    .reduce((sum, { type, totalAudioEnergy = 0 }) => sum + (type === 'inbound-rtp' ? totalAudioEnergy : 0), 0))`);

async function hears(who: Caller): Promise<boolean> {
  const before = await soundHeard(who);
  await new Promise((resolve) => setTimeout(resolve, 2500));
  return (await soundHeard(who)) - before > 1e-4;
}

test('a caller is heard while they hold Space, and never after they have let go', async () => {
  const stun = await startStun();
  onTestFinished(stun.close);
  const [ann, ben] = await Promise.all([person(stun.url), person(stun.url)]);
  for (const name of ['Settings', 'Calls']) await ann.clicks(name);
  await ann.sees('Turn my microphone on when I join');
  await ann.clicksOn('#micOnJoin');
  await ann.clicks('Chats');
  await ann.startsRoom('Ann', 'Choir');
  const link = await ann.invites();
  await ann.clicks('Start call');
  // he goes straight into the call
  await ben.opens(link);
  await ben.fills('Your name', 'Ben');
  await ben.clicksOn('#joinCamera');
  await ben.clicks('Join');
  await ann.sees('On the call with Ben.');

  async function isSilent(): Promise<void> {
    // what was said before may still be on its way
    await expect.poll(() => hears(ben)).toBe(false);
    expect(await isMicOn(ann)).toBe(false);
  }

  // the first press opens the microphone, which takes longer
  await key(ann, 'rawKeyDown', ' ');
  await new Promise((resolve) => setTimeout(resolve, 100));
  await key(ann, 'keyUp', ' ');
  await isSilent();

  await key(ann, 'rawKeyDown', ' ');
  await expect.poll(() => hears(ben)).toBe(true);
  expect(await isMicOn(ann)).toBe(true);
  await key(ann, 'rawKeyDown', 'Control', CTRL);
  await key(ann, 'keyUp', ' ', CTRL);
  await isSilent();

  await key(ann, 'rawKeyDown', ' ');
  await ann.clicks('Microphone');
  await key(ann, 'keyUp', ' ');
  await isSilent();

  // the speaker is marked also where something else plays the sound
  for (const name of ['Use beside another device', 'Participant microphones…']) {
    await ben.clicks('More call controls');
    await ben.clicks(name);
  }
  await key(ann, 'rawKeyDown', ' ');
  await ben.sees('Speaking');
});

test('a microphone that the system mutes is off for all callers until it comes back, or is opened anew', async () => {
  const stun = await startStun();
  onTestFinished(stun.close);
  const [ann, ben] = await Promise.all([person(stun.url), person(stun.url)]);
  await ann.evaluate(`(() => {
    const { mediaDevices } = navigator;
    const open = mediaDevices.getUserMedia.bind(mediaDevices);
    mediaDevices.getUserMedia = async (wanted) => {
      const stream = await open(wanted);
      globalThis.microphone = stream.getAudioTracks()[0];
      return stream;
    };
  })()`);
  const systemMutes = (isMuted: boolean) =>
    ann.evaluate(`(() => {
      Object.defineProperty(microphone, 'muted', { value: ${isMuted}, configurable: true });
      microphone.dispatchEvent(new Event('${isMuted ? 'mute' : 'unmute'}'));
    })()`);
  await callEachOther(ann, ben);
  await expect.poll(() => isMicOn(ann)).toBe(true);
  await ben.clicks('More call controls');
  await ben.clicks('Participant microphones…');
  await ben.sees('Speaking');

  await systemMutes(true);
  await ann.sees('Microphone muted by your device or another app.');
  expect(await isMicOn(ann)).toBe(false);
  await ben.sees('Muted');
  await systemMutes(false);
  await expect.poll(() => isMicOn(ann)).toBe(true);
  await expect.poll(() => hears(ben)).toBe(true);

  await systemMutes(true);
  await ann.sees('Microphone muted by your device or another app.');
  await ann.clicks('More call controls');
  await ann.clicks('Resume call media');
  await expect.poll(() => hears(ben)).toBe(true);
  expect(await isMicOn(ann)).toBe(true);
});
