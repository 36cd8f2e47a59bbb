/*
 * Runs the voice mask in a real browser with real audio contexts, feeding it a steady tone and
 * measuring the loudest frequency that comes out. One test follows the mask from a working voice
 * to a stopped device, the other lets its worklet fail to load. Contexts and abort signals hang on
 * a life that is closed after each test.
 */
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { systemClock } from '../../../../lib/flow/clock.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import { maskVoice } from './masked-voice.ts';
import { VOICE_PRESETS } from './voice-presets.ts';

// before that, engines give no sound
beforeAll(() => userEvent.click(document.body));

let life = createLife();
// Closing aborts the signal given to the mask, which closes its audio context too; the next test
// needs a fresh life.
afterEach(async () => {
  await life.close();
  life = createLife();
});

/** A microphone that gives a tone of 1000 Hz. */
function microphone(): MediaStreamTrack {
  const context = new AudioContext();
  life.onClose(() => context.close());
  const tone = new OscillatorNode(context, { frequency: 1000 });
  const destination = new MediaStreamAudioDestinationNode(context);
  tone.connect(destination);
  tone.start();
  return destination.stream.getAudioTracks()[0] as MediaStreamTrack;
}

function use() {
  const end = new AbortController();
  life.onClose(() => end.abort());
  return { signal: end.signal, lost: vi.fn(), failed: vi.fn() };
}

/** The loudest frequency in a track, in Hz, and null for silence. */
async function loudest(track: MediaStreamTrack): Promise<number | null> {
  const context = new AudioContext();
  const analyser = new AnalyserNode(context, { fftSize: 8192, smoothingTimeConstant: 0 });
  context.createMediaStreamSource(new MediaStream([track])).connect(analyser);
  // Gives the analyser time to fill its window: 8192 samples take about 171 ms at 48000 Hz.
  await new Promise((resolve) => setTimeout(resolve, 500));
  const levels = new Float32Array(analyser.frequencyBinCount);
  analyser.getFloatFrequencyData(levels);
  const most = Math.max(...levels);
  await context.close();
  // Each bin spans the sample rate divided by 8192, about 5.9 Hz at 48000 Hz, so bin 108 reads as
  // 633 Hz. A peak of -80 dB or less counts as silence.
  return most > -80 ? (levels.indexOf(most) * context.sampleRate) / analyser.fftSize : null;
}

test('the call gets the changed voice, and nothing once the mask has stopped', async () => {
  const [own, used] = [microphone(), use()];
  let context: AudioContext | undefined;
  const createContext = () => {
    context = new AudioContext();
    return context;
  };
  const { track, addedMs } = await maskVoice(own, VOICE_PRESETS.deep, { clock: systemClock, use: used, createContext });
  // At 48000 Hz, 768 samples are 16 ms.
  expect(Math.round(addedMs)).toBe(Math.round((1000 * 768) / (context?.sampleRate as number)));
  // Silence counts as 0 Hz, which is 630 away, so polling goes on until the lowered tone arrives.
  await expect.poll(async () => Math.abs(((await loudest(track)) ?? 0) - 630)).toBeLessThan(20);

  // Suspending stops the context's time, which the mask's watch takes for a stopped device.
  await context?.suspend();
  await expect.poll(() => used.failed).toHaveBeenCalled();
  expect(used.failed.mock.calls[0]?.[0]).toMatchObject({ message: 'the audio device stopped rendering' });
  await expect.poll(() => loudest(track)).toBeNull();
});

test('without its worklet there is no voice', async () => {
  const masked = maskVoice(microphone(), VOICE_PRESETS.deep, {
    clock: systemClock,
    use: use(),
    worklet: '/missing.js',
  });
  await expect(masked).rejects.toMatchObject({ name: 'VoiceMaskError' });
});
