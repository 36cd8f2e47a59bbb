import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { systemClock } from '../../../lib/flow/clock.ts';
import { createLife, type Life } from '../../../lib/flow/life.ts';
import { deviceInMemory } from '../records/records-fixture.ts';
import { createDeviceProblems } from './devices/device-problems.ts';
import { createLocalTracks, type LocalDevice } from './local-tracks.ts';
import { openOwnMedia } from './own-media.ts';

vi.mock('./microphone/voice-worklet.ts?worker&url', () => ({ default: '/missing.js' }));

const open = (life: Life, renew: (device: LocalDevice) => void) =>
  openOwnMedia(life, {
    window,
    store: deviceInMemory(),
    clock: systemClock,
    volumeOf: () => 1,
    onBlock() {},
    renew,
  });

test('a call is heard again after the engine has stopped the page, for which it pauses all sound', async () => {
  await userEvent.click(document.body); // before that, engines give no sound
  const life = createLife();
  const { sound } = open(life, () => {});
  const started = vi.spyOn(HTMLMediaElement.prototype, 'play');
  const [track] = new MediaStreamAudioDestinationNode(new AudioContext()).stream.getTracks() as [MediaStreamTrack];
  sound.play([{ participant: 'ben', device: 'desk', role: 'mic', track, packetAt: () => 0 }]);
  const [element] = started.mock.contexts as [HTMLAudioElement];
  element.pause();
  document.dispatchEvent(new Event('resume'));
  expect(element.paused).toBe(false);
  started.mockRestore();
  sound.play([]);
  await life.close();
});

test('a member who wants another voice is not heard while it cannot be made, and reads why', async () => {
  await userEvent.click(document.body); // before that, engines give no sound
  const life = createLife();
  const onFailure = vi.fn();
  const media = open(life, (device) => tracks.renew(device));
  const tracks = createLocalTracks({ devices: media.devices, clock: systemClock, onChange() {}, onFailure });
  life.onClose(tracks.stop);
  tracks.turn('mic', true);
  await expect.poll(() => tracks.track('mic')?.enabled).toBe(true);
  const plain = tracks.track('mic');

  media.voice.choose('deep');
  expect([plain?.readyState, tracks.track('mic'), tracks.isOn('mic')]).toEqual(['ended', null, true]);
  await expect.poll(() => onFailure).toHaveBeenCalledOnce();
  expect([tracks.track('mic'), tracks.isOn('mic'), media.voice.state.at]).toEqual([null, false, 'failed']);
  const problems = createDeviceProblems();
  problems.add('mic', onFailure.mock.calls[0]?.[1]);
  expect(problems.text).toMatch('Microphone muted: voice masking failed.');

  media.voice.choose('off');
  expect(tracks.isOn('mic')).toBe(false);
  tracks.turn('mic', true);
  await expect.poll(() => tracks.track('mic')?.enabled).toBe(true);
  await life.close();
});
