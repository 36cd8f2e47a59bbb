/*
 * Registers the audio processor that runs a VoiceShifter on the audio thread. The voice change
 * comes in once, through the processor options, and about twice a second of sound a message goes
 * out through the port to say that rendering goes on.
 */
import type { VoiceChange } from './voice-presets.ts';
import { VoiceShifter } from './voice-shifter.ts';

/** What there is where sound is made. */
declare const sampleRate: number;
declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}
declare function registerProcessor(
  name: string,
  processor: new (options: { readonly processorOptions: VoiceChange }) => AudioWorkletProcessor,
): void;

registerProcessor(
  'quendle-voice-mask',
  class extends AudioWorkletProcessor {
    readonly #shifter: VoiceShifter;
    #unsaid = 0;

    constructor({ processorOptions }: { readonly processorOptions: VoiceChange }) {
      super();
      this.#shifter = new VoiceShifter(sampleRate, processorOptions);
    }

    /** Without a voice the output stays as it comes: silent. */
    process([input]: Float32Array[][], [output]: Float32Array[][]): boolean {
      const [voice, changed] = [input?.[0], output?.[0]];
      if (voice && changed) this.#shifter.process(voice, changed);
      // Counts output samples, so the messages continue without any input. At 48000 Hz and 128
      // samples a call, one is sent every 188 calls.
      this.#unsaid += changed?.length ?? 0;
      if (this.#unsaid >= sampleRate / 2) {
        this.#unsaid = 0;
        this.port.postMessage('rendered');
      }
      // Keeps the processor alive while no input is connected.
      return true;
    }
  },
);
