/*
 * Feeds made-up sounds through the real VoiceShifter and measures what comes out: where its power
 * lies in the spectrum, how loud it is and how high its peaks go. `changed` produces one second of
 * output, and `shareNear` judges the end of it, where the start-up delay no longer counts.
 */
import { expect, test } from 'vitest';
import { createFourier } from './fourier.ts';
import { VOICE_PRESETS } from './voice-presets.ts';
import { VoiceShifter } from './voice-shifter.ts';

const SAMPLE_RATE = 48_000;
const LOOKED_AT = 16_384;

/** What comes out for one second of a sound, in pieces as long as the engine's. */
function changed(preset: keyof typeof VOICE_PRESETS, sound: (seconds: number) => number): Float32Array {
  const shifter = new VoiceShifter(SAMPLE_RATE, VOICE_PRESETS[preset]);
  const input = Float32Array.from({ length: SAMPLE_RATE }, (_, n) => sound(n / SAMPLE_RATE));
  const output = new Float32Array(SAMPLE_RATE);
  // 48000 samples make 375 pieces of 128. The subarrays share memory with the whole, so the
  // shifter writes straight into `output`.
  for (let at = 0; at < SAMPLE_RATE; at += 128) {
    shifter.process(input.subarray(at, at + 128), output.subarray(at, at + 128));
  }
  return output;
}

/** How much of the sound's power lies near these frequencies. */
function shareNear(samples: Float32Array, frequencies: readonly number[], near: number): number {
  // The last 16384 samples, faded in and out, so that the cut edges do not spread power over other
  // frequencies.
  const real = Float64Array.from(
    samples.slice(-LOOKED_AT),
    (sample, n) => sample * (0.5 - 0.5 * Math.cos((2 * Math.PI * n) / LOOKED_AT)),
  );
  const imaginary = new Float64Array(LOOKED_AT);
  createFourier(LOOKED_AT).forward(real, imaginary);
  const power = Array.from(
    { length: LOOKED_AT / 2 },
    (_, k) => (real[k] as number) ** 2 + (imaginary[k] as number) ** 2,
  );
  const sum = (bins: readonly number[]) => bins.reduce((total, each) => total + each, 0);
  // Bin k stands for k * 48000 / 16384 Hz, about 2.93 Hz a bin: 1000 Hz lies near bin 341.
  const isNear = (_: number, k: number) =>
    frequencies.some((frequency) => Math.abs((k * SAMPLE_RATE) / LOOKED_AT - frequency) <= near);
  return sum(power.filter(isNear)) / sum(power);
}

test('a tone moves by the semitones of the voice, and hardly any noise comes with it', () => {
  const tone = (seconds: number) => 0.3 * Math.sin(2 * Math.PI * 1000 * seconds);
  // 1000 Hz times 2 ** (-8 / 12) is about 630, and times 2 ** (8 / 12) about 1587.
  for (const [preset, moved] of [
    ['deep', 630],
    ['bright', 1587],
  ] as const) {
    expect(shareNear(changed(preset, tone), [moved], 30), preset).toBeGreaterThan(0.98);
  }
});

test('a voice stays one, at another pitch and about as loud', () => {
  const harmonics = Array.from({ length: 12 }, (_, n) => n + 1);
  const voice = (seconds: number) =>
    harmonics.reduce((sum, n) => sum + (0.2 / n) * Math.sin(2 * Math.PI * 200 * n * seconds), 0);
  const lower = changed('lower', voice);
  const pitch = 200 * 2 ** (-4 / 12);
  expect(
    shareNear(
      lower,
      harmonics.map((n) => n * pitch),
      20,
    ),
  ).toBeGreaterThan(0.95);
  const power = lower.slice(-LOOKED_AT).reduce((sum, sample) => sum + sample ** 2, 0) / LOOKED_AT;
  // The voice goes in with a root mean square of about 0.18, and both limits lie around that.
  expect(Math.sqrt(power)).toBeGreaterThan(0.1);
  expect(Math.sqrt(power)).toBeLessThan(0.25);
});

test('even the loudest sound stays within what can be sent', () => {
  // A square wave that jumps between -1 and 1, so there is no room left for overshoot.
  const loud = changed('higher', (seconds) => Math.sign(Math.sin(2 * Math.PI * 300 * seconds)));
  expect(Math.max(...loud.map(Math.abs))).toBeLessThanOrEqual(1);
});
