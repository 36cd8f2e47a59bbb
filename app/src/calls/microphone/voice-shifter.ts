import { clamp } from '../../../../lib/clamp.ts';
import { createFourier } from './fourier.ts';
import type { VoiceChange } from './voice-presets.ts';

/** Samples that are looked at together, and by how many the look moves on. */
const FRAME = 1024;
const HOP = 256;
const BINS = FRAME / 2 + 1;
/** By so many samples the changed voice is late. */
export const VOICE_DELAY = FRAME - HOP;

/** How far each bin's wave turns from one look to the next. */
const TURN = (2 * Math.PI * HOP) / FRAME;
/** Windows that overlap four times add up to three halves, twice over. */
const OVERLAP_GAIN = 1 / 3;
/** So much of the spectrum's shape is the throat. All finer detail is the pitch. */
const THROAT_DETAIL = 32;
const LEAST = 1e-10;
const SILENCE = 1e-5;
/** From here on, loud sound is bent so that it never goes beyond 1. */
const LOUD = 0.95;

const WINDOW = Float64Array.from({ length: FRAME }, (_, n) => 0.5 * (1 - Math.cos((2 * Math.PI * n) / FRAME)));

/**
 * Changes the voice of one channel: a phase vocoder, in which the shape that the throat gives to the spectrum is taken off, moved by
 * itself and put on again. It runs while sound waits, so that all memory is taken at the start.
 */
export class VoiceShifter {
  readonly #binWidth: number;
  readonly #pitch: number;
  readonly #throat: number;
  readonly #fourier = createFourier(FRAME);

  readonly #input = new Float64Array(FRAME);
  readonly #output = new Float64Array(HOP);
  readonly #sum = new Float64Array(FRAME + HOP);
  #place = VOICE_DELAY;
  #gain = 1;

  readonly #real = new Float64Array(FRAME);
  readonly #imaginary = new Float64Array(FRAME);
  readonly #shape = new Float64Array(FRAME);
  readonly #shapeRest = new Float64Array(FRAME);
  readonly #magnitudes = new Float64Array(BINS);
  readonly #frequencies = new Float64Array(BINS);
  readonly #movedMagnitudes = new Float64Array(BINS);
  readonly #movedFrequencies = new Float64Array(BINS);
  readonly #lastPhases = new Float64Array(BINS);
  readonly #phases = new Float64Array(BINS);

  constructor(sampleRate: number, { semitones, formantRatio }: VoiceChange) {
    this.#binWidth = sampleRate / FRAME;
    this.#pitch = 2 ** (semitones / 12);
    this.#throat = formantRatio;
  }

  process(input: Float32Array, output: Float32Array): void {
    for (let n = 0; n < input.length; n += 1) {
      this.#input[this.#place] = input[n] as number;
      output[n] = this.#output[this.#place - VOICE_DELAY] as number;
      this.#place += 1;
      if (this.#place < FRAME) continue;
      this.#place = VOICE_DELAY;
      this.#analyse();
      this.#move();
      this.#synthesise();
    }
  }

  /** Which waves there are, and the shape of their spectrum. */
  #analyse(): void {
    const [real, imaginary, shape, shapeRest] = [this.#real, this.#imaginary, this.#shape, this.#shapeRest];
    for (let n = 0; n < FRAME; n += 1) real[n] = (this.#input[n] as number) * (WINDOW[n] as number);
    imaginary.fill(0);
    this.#fourier.forward(real, imaginary);
    for (let k = 0; k < BINS; k += 1) {
      const x = real[k] as number;
      const y = imaginary[k] as number;
      const phase = Math.atan2(y, x);
      const turned = phase - (this.#lastPhases[k] as number) - k * TURN;
      // phases repeat with each whole turn: the smallest one tells how far the wave lies beside its bin
      const beside = turned - 2 * Math.PI * Math.round(turned / (2 * Math.PI));
      this.#lastPhases[k] = phase;
      this.#magnitudes[k] = 2 * Math.hypot(x, y);
      this.#frequencies[k] = (k + beside / TURN) * this.#binWidth;
    }

    for (let n = 0; n < FRAME; n += 1) {
      shape[n] = Math.log(Math.max(LEAST, this.#magnitudes[Math.min(n, FRAME - n)] as number));
    }
    shapeRest.fill(0);
    this.#fourier.forward(shape, shapeRest);
    shape.fill(0, THROAT_DETAIL + 1, FRAME - THROAT_DETAIL);
    shapeRest.fill(0, THROAT_DETAIL + 1, FRAME - THROAT_DETAIL);
    this.#fourier.inverse(shape, shapeRest);
    for (let k = 0; k < BINS; k += 1) shape[k] = Math.exp(shape[k] as number);
  }

  /** Waves to their new pitch, without the shape, then the shape to its new place. */
  #move(): void {
    const [magnitudes, frequencies, shape] = [this.#movedMagnitudes, this.#movedFrequencies, this.#shape];
    magnitudes.fill(0);
    frequencies.fill(0);
    for (let k = 0; k < BINS; k += 1) {
      const to = Math.round(k * this.#pitch);
      if (to >= BINS) break;
      magnitudes[to] =
        (magnitudes[to] as number) + (this.#magnitudes[k] as number) / Math.max(LEAST, shape[k] as number);
      frequencies[to] = (this.#frequencies[k] as number) * this.#pitch;
    }
    for (let k = 0; k < BINS; k += 1) {
      const from = Math.min(BINS - 1, k / this.#throat);
      const below = Math.floor(from);
      const low = shape[below] as number;
      const high = shape[Math.min(BINS - 1, below + 1)] as number;
      magnitudes[k] = (magnitudes[k] as number) * (low + (high - low) * (from - below));
    }
  }

  #synthesise(): void {
    const [real, imaginary, sum] = [this.#real, this.#imaginary, this.#sum];
    for (let k = 0; k < BINS; k += 1) {
      const phase = (this.#phases[k] as number) + ((this.#movedFrequencies[k] as number) / this.#binWidth) * TURN;
      // kept small: after hours its last digits would be missing
      this.#phases[k] = phase % (2 * Math.PI);
      real[k] = (this.#movedMagnitudes[k] as number) * Math.cos(phase);
      imaginary[k] = (this.#movedMagnitudes[k] as number) * Math.sin(phase);
    }
    for (let k = BINS; k < FRAME; k += 1) {
      real[k] = real[FRAME - k] as number;
      imaginary[k] = -(imaginary[FRAME - k] as number);
    }
    this.#fourier.inverse(real, imaginary);
    for (let n = 0; n < FRAME; n += 1) {
      sum[n] = (sum[n] as number) + (WINDOW[n] as number) * (real[n] as number) * OVERLAP_GAIN;
    }

    const [loudBefore, loudAfter] = [loudness(this.#input, FRAME), loudness(sum, HOP)];
    if (loudBefore > SILENCE && loudAfter > SILENCE) {
      this.#gain += 0.1 * (clamp(loudBefore / loudAfter, 0.25, 4) - this.#gain);
    }
    for (let n = 0; n < HOP; n += 1) this.#output[n] = soften((sum[n] as number) * this.#gain);
    sum.copyWithin(0, HOP);
    sum.fill(0, FRAME);
    this.#input.copyWithin(0, HOP);
  }
}

function loudness(samples: Float64Array, length: number): number {
  let power = 0;
  for (let n = 0; n < length; n += 1) power += (samples[n] as number) ** 2;
  return Math.sqrt(power / length);
}

function soften(sample: number): number {
  const over = Math.abs(sample) - LOUD;
  return over <= 0 ? sample : Math.sign(sample) * (LOUD + (1 - LOUD) * Math.tanh(over / (1 - LOUD)));
}
