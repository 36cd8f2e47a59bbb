import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { createCallSound } from './call-sound.ts';
import { createPlaybackGain } from './received/playback-gain.ts';

afterEach(() => vi.restoreAllMocks());

async function open() {
  const [track] = (await navigator.mediaDevices.getUserMedia({ audio: true })).getTracks() as [MediaStreamTrack];
  onTestFinished(() => track.stop());
  const sound = createCallSound({
    document,
    gain: createPlaybackGain(),
    volumeOf: () => 1,
    speaker: () => '',
    onBlock() {},
  });
  onTestFinished(() => sound.play([]));
  return {
    sound,
    play: () => sound.play([{ participant: 'ben', device: 'desk', role: 'mic', track, packetAt: () => 0 }]),
  };
}

test('what a browser blocks is heard after a press', async () => {
  const { sound, play } = await open();
  const refused = new DOMException('Nobody has pressed anything yet.', 'NotAllowedError');
  vi.spyOn(HTMLMediaElement.prototype, 'play').mockRejectedValueOnce(refused);
  play();
  await expect.poll(() => sound.isBlocked).toBe(true);
  sound.resume();
  await expect.poll(() => sound.isBlocked).toBe(false);
});

test('a call is heard where a page cannot choose the speaker', async () => {
  const { prototype } = HTMLMediaElement;
  for (const name of ['setSinkId', 'sinkId'] as const) {
    const before = Object.getOwnPropertyDescriptor(prototype, name) as PropertyDescriptor;
    Reflect.deleteProperty(prototype, name);
    onTestFinished(() => void Object.defineProperty(prototype, name, before));
  }
  const { sound, play } = await open();
  const started = vi.spyOn(prototype, 'play');
  play();
  sound.adjust();
  expect(started).toHaveBeenCalledOnce();
});
