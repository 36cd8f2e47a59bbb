import { expect, onTestFinished, test, vi } from 'vitest';
import { createCallSound } from './call-sound.ts';
import { createPlaybackGain } from './received/playback-gain.ts';

test('what a browser blocks is heard after a press', async () => {
  const [track] = (await navigator.mediaDevices.getUserMedia({ audio: true })).getTracks() as [MediaStreamTrack];
  onTestFinished(() => track.stop());
  const sound = createCallSound({
    document,
    gain: createPlaybackGain(),
    volumeOf: () => 1,
    speaker: () => '',
    onBlock() {},
  });
  const refused = new DOMException('Nobody has pressed anything yet.', 'NotAllowedError');
  vi.spyOn(HTMLMediaElement.prototype, 'play').mockRejectedValueOnce(refused);
  sound.play([{ participant: 'ben', device: 'desk', role: 'mic', track, packetAt: () => 0 }]);
  await expect.poll(() => sound.isBlocked).toBe(true);
  sound.resume();
  await expect.poll(() => sound.isBlocked).toBe(false);
  sound.play([]);
});
