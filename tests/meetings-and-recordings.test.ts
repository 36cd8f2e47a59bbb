import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, inject, onTestFinished, test } from 'vitest';
import { type Caller, startCaller } from '../testing/caller.ts';
import { startPublicRelay } from '../testing/relay.ts';
import { startStun } from '../testing/stun.ts';

const stun = await startStun();
afterAll(stun.close);

const CHOOSES_SCREEN = '--auto-select-desktop-capture-source=Entire screen';

/** Ann has made the room. */
async function annAndBenOnCall(relay = inject('relay')): Promise<readonly [Caller, Caller]> {
  const person = () => startCaller({ relay, stun: stun.url, extraFlags: [CHOOSES_SCREEN] });
  const [ann, ben] = await Promise.all([person(), person()]);
  for (const each of [ann, ben]) onTestFinished(each.close);
  await ann.startsRoom('Ann', 'Choir');
  await ben.joins(await ann.invites(), 'Ben');
  await ann.sees('2 here');
  await ann.clicks('Start call');
  await ben.clicks('Join call');
  await ann.sees('On the call with Ben.');
  for (const each of [ann, ben]) await each.clicks('Camera');
  for (const each of [ann, ben]) await expect.poll(() => picturesOf(each)).toBe(1);
  return [ann, ben];
}

/** The others whose camera is seen here. */
const picturesOf = ({ evaluate }: Caller) =>
  evaluate<number>(`[...document.querySelectorAll('.media[data-own="false"] video')]
    .filter(({ videoWidth, srcObject }) => videoWidth > 0 && !srcObject.getTracks()[0].muted).length`);

test('all callers are told of a recording before it begins, and its file has sound and picture', async () => {
  /** Confirmations that the relay holds back; null while it holds back none. */
  let unsaid: (() => void)[] | null = null;
  const relay = await startPublicRelay({
    answer: ([type], send) => void (type === 'OK' && unsaid ? unsaid.push(send) : send()),
  });
  onTestFinished(relay.close);
  const [ann, ben] = await annAndBenOnCall(relay.url);
  await ben.evaluate(`(() => {
    globalThis.hasBegun = false;
    const { start } = MediaRecorder.prototype;
    MediaRecorder.prototype.start = function (...given) {
      globalThis.hasBegun = true;
      start.apply(this, given);
    };
  })()`);
  await ben.clicks('More call controls');
  await ben.clicks('Record call…');
  await ben.sees('Record the call in Choir?');
  await ben.clicksOn('input[value="gallery"]');
  unsaid = [];
  await ben.clicks('Start recording');
  await ann.sees('Ben is capturing gallery video and call audio.');
  expect(await ben.evaluate('hasBegun')).toBe(false);
  for (const send of unsaid) send();
  unsaid = null;
  await ben.sees('You are recording gallery video and call audio');
  expect(await ben.evaluate('hasBegun')).toBe(true);

  const hides = (isHidden: boolean) =>
    ben.evaluate(`(() => {
      Object.defineProperty(document, 'hidden', { value: ${isHidden}, configurable: true });
      document.dispatchEvent(new Event('visibilitychange'));
    })()`);
  await hides(true);
  await ben.sees('Your recording is paused.');
  await hides(false);
  await ben.clicks('Resume recording');
  await ben.sees('You are recording gallery video');

  await ann.clicks('Leave call');
  await ann.clicks('Join call');
  await ann.sees('If you join, the media you share may be recorded.');
  await ann.clicks('Not now');
  await ben.sees('On the call. Just you.');
  await ann.clicks('Join call');
  await ann.clicks('Join and be recorded');
  await ann.sees('On the call with Ben.');

  // a caller who looks at another room still sees it, and one who leaves the call still has the file
  await ann.clicks('Close this room');
  await ann.sees('Ben is capturing gallery video and call audio.');
  await ben.clicks('Leave call');
  await ben.sees('Your recording is ready');
  const folder = await mkdtemp(join(tmpdir(), 'recording-'));
  onTestFinished(() => rm(folder, { recursive: true, maxRetries: 5 }));
  await ben.shell.page().send('Page.setDownloadBehavior', { behavior: 'allow', downloadPath: folder });
  await ben.clicks('Save to this device');
  const saved = async () => (await readdir(folder)).filter((name) => /^call-recording-[\d-]{15}\.webm$/.test(name));
  await expect.poll(saved).toHaveLength(1);
  const file = (await readFile(join(folder, (await saved())[0] as string))).toString('latin1');
  for (const part of ['webm', 'V_VP8', 'A_OPUS']) expect(file).toContain(part);
});

test('a caller whose program is killed while it records gets the recording at each start until they discard it', async () => {
  const profile = await mkdtemp(join(tmpdir(), 'quendle-recording-'));
  onTestFinished(() => rm(profile, { recursive: true, force: true, maxRetries: 5 }));
  const ann = await startCaller({ relay: inject('relay'), profile });
  await ann.startsRoom('Ann', 'Choir');
  await ann.clicks('Start call');
  await ann.sees('On the call. Just you.');
  await ann.clicks('More call controls');
  await ann.clicks('Record call…');
  await ann.clicks('Start recording');
  await ann.sees('You are recording');
  const kept = ({ evaluate }: Pick<Caller, 'evaluate'>) =>
    evaluate<boolean>(`Object.keys(localStorage).some((name) => name.includes('quendle.recording.'))`);
  await expect.poll(() => kept(ann)).toBe(true);
  // the second piece comes when the first is on the disk
  const seconds = () =>
    ann.evaluate<number>(`Number(document.querySelector('#recordingElapsed').innerText.match(/:(\\d+)/)[1])`);
  await expect.poll(seconds).toBeGreaterThan(20);
  process.kill((await ann.shell.engine()) as number, 'SIGKILL');
  await ann.ended;

  const next = await startCaller({ relay: inject('relay'), profile });
  await next.sees('Your recording from before Quendle ended is ready');
  // nothing is lost, so the program closes without a question
  await next.close();
  const again = await startCaller({ relay: inject('relay'), profile });
  onTestFinished(again.close);
  await again.sees('Your recording from before Quendle ended is ready');
  await again.clicks('Choir');
  await again.sees('Your recording is ready: call-recording-');
  await again.clicks('Discard');
  await again.clicks('Discard');
  await expect.poll(() => kept(again)).toBe(false);
});

test('in a meeting, a member who is no speaker is neither heard nor seen, also while the host looks at another room', async () => {
  const [ann, ben] = await annAndBenOnCall();
  await ben.clicks('Screen share');
  await ann.sees('Ben’s screen');
  const isOn = (name: string) => ben.evaluate<string>(`document.querySelector('#toggle${name}').dataset.on`);
  await ann.clicks('More call controls');
  await ann.clicks('Run as a meeting…');
  await ann.clicks('Start meeting mode');
  await ben.sees('Your microphone, camera, screen share were turned off.');
  expect(await Promise.all(['Mic', 'Camera'].map(isOn))).toEqual(['false', 'false']);
  await ben.clicks('Camera');
  await ben.sees('Raise your hand to ask to speak.');
  expect(await isOn('Camera')).toBe('false');
  await ben.clicks('More call controls');
  await ben.clicks('Participant microphones…');
  await ben.sees('Listen only');
  await ben.clicks('Close');

  await ben.clicks('Raise your hand');
  await ann.sees('hand raised');
  await ann.clicks('Make speaker');
  await ben.sees('Meeting mode: you are a speaker.');
  await ben.clicks('Camera');
  await expect.poll(() => picturesOf(ann)).toBe(1);
  await ben.clicks('Close this room');
  await ann.clicks('Move to audience');
  await ben.sees('Your camera was turned off.');
  await expect.poll(() => picturesOf(ann)).toBe(0);
});
