/*
 * Sends a microphone track through an audio worklet and hands back the track that comes out.
 * Starting goes in fixed steps: resume the context, load the worklet, build the graph, then watch
 * it. Failures while starting reject with the mask's own error name, and later ones go to
 * `use.failed`. The caller's abort signal ends the watch and closes the context.
 */
import { type Clock, every } from '../../../../lib/flow/clock.ts';
import { inTime } from '../../../../lib/flow/until-aborted.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import { VOICE_MASK_ERROR } from '../devices/device-problems.ts';
import type { DeviceUse } from '../local-tracks.ts';
import type { VoiceChange } from './voice-presets.ts';
import { VOICE_DELAY } from './voice-shifter.ts';
import workletUrl from './voice-worklet.ts?worker&url';

export type MaskedVoiceNeeds = {
  readonly clock: Clock;
  readonly use: DeviceUse;
  readonly createContext?: () => AudioContext;
  readonly worklet?: string;
};

export type MaskedVoice = {
  readonly track: MediaStreamTrack;
  /** By how much the mask delays the voice, and what the engine itself takes. */
  readonly addedMs: number;
  readonly baseMs: number;
};

const PATIENCE_MS = 4000;
const LOOK_MS = 1000;
/**
 * Two misses in a row are needed, so a single late look does not end the voice.
 */
const MOST_MISSES = 2;
/** Of the audio device's own time, in seconds: it has stopped when less of it has gone by between two looks. */
const LEAST_RENDERED = 0.2;

const maskError = (error: unknown) => Object.assign(new Error(messageOf(error)), { name: VOICE_MASK_ERROR });

/** Gives the microphone's voice changed, and nothing at all when that fails. */
export async function maskVoice(
  microphone: MediaStreamTrack,
  change: VoiceChange,
  { clock, use, createContext = () => new AudioContext(), worklet = workletUrl }: MaskedVoiceNeeds,
): Promise<MaskedVoice> {
  const { signal } = use;
  let stopWatching = () => {};
  // Calls through the variable, because the real stop function is put there only once the graph
  // runs.
  signal.addEventListener('abort', () => stopWatching());
  microphone.addEventListener('ended', use.lost);
  try {
    const context = createContext();
    // Registered before the first wait, so that an abort during the start closes the context as
    // well.
    signal.addEventListener('abort', () => void context.close());
    const within = (failure: string, work: () => Promise<void>) => inTime(clock, PATIENCE_MS, failure, work, signal);
    await within('the audio device did not start', () => context.resume());
    // The module must be loaded first: creating a node under a name not yet registered throws.
    await within('the audio worklet did not load', () => context.audioWorklet.addModule(worklet));

    const mask = new AudioWorkletNode(context, 'quendle-voice-mask', {
      channelCount: 1,
      channelCountMode: 'explicit',
      outputChannelCount: [1],
      processorOptions: change,
    });
    const destination = new MediaStreamAudioDestinationNode(context, { channelCount: 1 });
    context
      .createMediaStreamSource(new MediaStream([microphone]))
      .connect(mask)
      .connect(destination);
    mask.onprocessorerror = () => use.failed(maskError('the voice processor failed'));
    stopWatching = watchRendering(context, mask, clock, (reason) => use.failed(maskError(reason)));
    const [track] = destination.stream.getAudioTracks();
    if (!track) throw new Error('the audio graph produced no track');
    // Samples become milliseconds: 768 samples at 48000 Hz are 16. `baseLatency` is in seconds.
    return { track, addedMs: (1000 * VOICE_DELAY) / context.sampleRate, baseMs: 1000 * context.baseLatency };
  } catch (error) {
    throw maskError(error);
  }
}

/** A mask that has stopped is silent, and nobody would know. */
function watchRendering(
  context: AudioContext,
  { port }: AudioWorkletNode,
  clock: Clock,
  failed: (reason: string) => void,
): () => void {
  let misses = 0;
  // Starts as true, so the first look does not blame a processor that has not reported yet.
  let hasRendered = true;
  let before = context.currentTime;
  port.onmessage = () => {
    hasRendered = true;
  };
  return every(clock, LOOK_MS, () => {
    // A running device gains about 1 second between looks, a suspended one gains 0.
    const isDeviceOn = context.currentTime - before >= LEAST_RENDERED;
    // The device's clock can run on while the processor is dead, so both must show life to reset
    // the count.
    misses = isDeviceOn && hasRendered ? 0 : misses + 1;
    before = context.currentTime;
    hasRendered = false;
    if (misses < MOST_MISSES) return;
    // The reason comes from the latest look alone; a stopped device is named before the processor,
    // which cannot render without it.
    failed(isDeviceOn ? 'the voice processor stopped rendering' : 'the audio device stopped rendering');
  });
}
