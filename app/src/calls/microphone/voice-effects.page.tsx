/*
 * Runs the voice controls in a real browser from choosing a mask to hearing it, with an in-memory
 * store and an oscillator in place of a microphone. The test plays the part of the call: it passes
 * the tone to `voice.mask` itself, mutes the track it gets back, and ends the use by aborting the
 * signal.
 */
import { render } from 'preact';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { systemClock } from '../../../../lib/flow/clock.ts';
import { deviceInMemory } from '../../records/records-fixture.ts';
import { createVoice } from './voice.ts';
import { VoiceEffects } from './voice-effects.tsx';

/** How loud a recording is. */
async function loudnessOf(address: string): Promise<number> {
  // Gives the root mean square of the first channel: silence is 0, and a sine of full height about
  // 0.71.
  const context = new AudioContext();
  const sound = await context.decodeAudioData(await (await fetch(address)).arrayBuffer());
  await context.close();
  const samples = sound.getChannelData(0);
  return Math.sqrt(samples.reduce((sum, sample) => sum + sample ** 2, 0) / samples.length);
}

test('a member chooses a voice, and hears it while others hear nothing', async () => {
  const store = deviceInMemory();
  const renew = vi.fn();
  const voice = createVoice({ store, clock: systemClock, renew });
  const place = document.body.appendChild(document.createElement('div'));
  render(<VoiceEffects voice={voice} clock={systemClock} />, place);
  await expect.element(page.getByText('Your own voice when the microphone is on.')).toBeVisible();
  await page.getByRole('button', { name: 'Deep' }).click();
  await expect.element(page.getByText('Mask selected. Turn the microphone on to hear a preview.')).toBeVisible();
  // A second voice made from the same store starts as 'deep', which shows that the choice was
  // saved and not just kept in memory.
  expect([renew.mock.calls.length, createVoice({ store, clock: systemClock, renew }).preset]).toEqual([1, 'deep']);

  const context = new AudioContext();
  const [tone, microphone] = [new OscillatorNode(context), new MediaStreamAudioDestinationNode(context)];
  tone.connect(microphone);
  tone.start();
  const end = new AbortController();
  const use = { signal: end.signal, lost: vi.fn(), failed: vi.fn() };
  const track = await voice.mask(microphone.stream.getAudioTracks()[0] as MediaStreamTrack, use);
  // From here on others would hear silence. The recording must still be loud, and the track must
  // still be disabled once it is over.
  track.enabled = false;
  await expect.element(page.getByText(/^Adds \d+ms of delay/)).toBeVisible();
  await page.getByRole('button', { name: 'Hear yourself' }).click();
  await expect.element(page.getByRole('button', { name: 'Listening…' })).toBeDisabled();
  const player = document.querySelector('#voicePreviewAudio') as HTMLAudioElement;
  // The address is set only when the recording has ended, so the source stays empty for about
  // three seconds.
  await expect.poll(() => player.src).not.toBe('');
  expect(await loudnessOf(player.src)).toBeGreaterThan(0.1);
  expect(track.enabled).toBe(false);

  await userEvent.click(page.getByRole('button', { name: 'Off' }));
  end.abort();
  await expect.element(page.getByText('Your own voice when the microphone is on.')).toBeVisible();
  await context.close();
  render(null, place);
});
