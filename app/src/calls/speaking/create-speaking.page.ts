/*
 * Runs the speaking detection in a real browser on generated tones, from the audio tracks through
 * the measured levels to the listeners.
 */
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { systemClock } from '../../../../lib/flow/clock.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import { createAudioSamples } from './audio-samples.ts';
import { createSpeaking } from './create-speaking.ts';

test('a member who is heard counts as speaking, also with their second device, until they are silent', async () => {
  await userEvent.click(document.body); // before that, engines give no sound
  const life = createLife();
  const context = new AudioContext();
  const voice = (participant: string, gain: number) => {
    const [tone, volume] = [new OscillatorNode(context), new GainNode(context, { gain })];
    const destination = new MediaStreamAudioDestinationNode(context);
    tone.connect(volume).connect(destination);
    tone.start();
    return { participant, volume, track: destination.stream.getAudioTracks()[0] as MediaStreamTrack };
  };
  // The gain is the tone's peak, so 0.3 measures about 0.21 and 0.01 about 0.007, below the 0.02
  // at which speaking begins. Ann counts by the louder of her two devices.
  const [ann, annsPhone, ben] = [voice('ann', 0), voice('ann', 0.3), voice('ben', 0.01)];
  const speaking = createSpeaking(life, { clock: systemClock, samples: createAudioSamples() });
  const speak = () => ['ann', 'ben'].filter(speaking.has);
  const changed = vi.fn();
  speaking.onChange(changed);
  speaking.follow([ann, annsPhone, ben]);
  await expect.poll(() => speak()).toEqual(['ann']);
  ben.volume.gain.value = 0.3;
  // A track that is switched off gives no samples and counts as 0, so Ann drops out after the
  // hangover of 400 ms.
  annsPhone.track.enabled = false;
  await expect.poll(() => speak()).toEqual(['ben']);
  speaking.follow([ann]);
  await expect.poll(() => speak()).toEqual([]);
  // Ann begins, Ben begins, Ann ends and Ben goes: four changes at most, however many looks were
  // taken.
  expect(changed.mock.calls.length).toBeLessThanOrEqual(4);
  await Promise.all([life.close(), context.close()]);
});
