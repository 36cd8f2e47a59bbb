import type { Clock } from '../../../../lib/flow/clock.ts';
import { recordingType } from './recording-types.ts';

/** Puts all that is heard on a call, and one picture if there is any, into one file. */
export interface CallRecorder {
  readonly type: string;
  readonly bytes: number;
  readonly isPaused: boolean;
  /** Without the pauses. */
  readonly elapsedMs: number;
  /** Who is heard from now on. */
  setTracks(tracks: readonly MediaStreamTrack[]): void;
  pause(): void;
  resume(): void;
  /** May be called twice, also after it has ended by itself. */
  stop(): Promise<Blob>;
}

export type CallRecorderNeeds = {
  readonly video: MediaStreamTrack | null;
  readonly mostBytes: number;
  readonly clock: Clock;
  /** Given every ten seconds what was recorded since. */
  onPiece?(piece: Blob): void;
  /** It has ended by itself, for this reason. */
  onEnded(reason: string): void;
};

const AUDIO_BITS = 32_000;
const VIDEO_BITS = 640_000;
const CHUNK_MS = 10_000;
const TOO_LARGE = 'it reached the largest file a room can share';
const STOPPED = 'the browser stopped it';

/** Throws the sentence to show where the engine cannot record. */
export function createCallRecorder({ video, mostBytes, clock, onPiece, onEnded }: CallRecorderNeeds): CallRecorder {
  const type = recordingType(video ? 'video' : 'audio');
  if (!type) throw new Error(`This browser cannot record ${video ? 'video with audio' : 'audio'}.`);
  const context = new AudioContext();
  const inputs = new Map<MediaStreamTrack, AudioNode>();
  const chunks: Blob[] = [];
  let bytes = 0;
  let hasEnded = false;
  /** What was recorded before the last pause, and since when it goes on. */
  let recordedMs = 0;
  let runningSince: number | null = clock.steadyMs();

  const mixed = context.createMediaStreamDestination();
  // sound has to flow before anybody speaks: else players show a shorter file
  const silence = new ConstantSourceNode(context, { offset: 0 });
  silence.connect(mixed);
  silence.start();
  const stream = new MediaStream([...mixed.stream.getAudioTracks(), ...(video ? [video] : [])]);
  const bits = { audioBitsPerSecond: AUDIO_BITS, ...(video && { videoBitsPerSecond: VIDEO_BITS }) };
  const recorder = openRecorder();
  const ended = new Promise<void>((resolve) => recorder.addEventListener('stop', () => resolve(), { once: true }));

  function openRecorder(): MediaRecorder {
    try {
      const opened = new MediaRecorder(stream, { mimeType: type as string, ...bits });
      opened.start(CHUNK_MS);
      return opened;
    } catch (error) {
      void context.close();
      throw error;
    }
  }

  function holdClock(): void {
    if (runningSince !== null) recordedMs += clock.steadyMs() - runningSince;
    runningSince = null;
  }

  function endItself(reason: string): void {
    if (hasEnded) return;
    hasEnded = true;
    holdClock();
    if (recorder.state !== 'inactive') recorder.stop();
    onEnded(reason);
  }

  recorder.addEventListener('dataavailable', ({ data }) => {
    if (data.size === 0) return;
    chunks.push(data);
    bytes += data.size;
    onPiece?.(data);
    if (bytes >= mostBytes) endItself(TOO_LARGE);
  });
  // after an error, too
  recorder.addEventListener('stop', () => endItself(STOPPED));
  context.resume().catch(() => {}); // it has ended before it began

  return {
    type,
    get bytes() {
      return bytes;
    },
    get isPaused() {
      return recorder.state === 'paused';
    },
    get elapsedMs() {
      return recordedMs + (runningSince === null ? 0 : clock.steadyMs() - runningSince);
    },
    setTracks(tracks) {
      const heard = new Set(tracks.filter(({ kind, readyState }) => kind === 'audio' && readyState === 'live'));
      for (const [track, input] of inputs) {
        if (heard.has(track)) continue;
        input.disconnect();
        inputs.delete(track);
      }
      for (const track of heard) {
        if (inputs.has(track)) continue;
        const input = context.createMediaStreamSource(new MediaStream([track]));
        input.connect(mixed);
        inputs.set(track, input);
      }
    },
    pause() {
      if (recorder.state !== 'recording') return;
      recorder.pause();
      holdClock();
    },
    resume() {
      if (recorder.state !== 'paused') return;
      recorder.resume();
      runningSince = clock.steadyMs();
    },
    async stop() {
      hasEnded = true;
      holdClock();
      if (recorder.state !== 'inactive') recorder.stop();
      await ended;
      for (const input of inputs.values()) input.disconnect();
      inputs.clear();
      if (context.state !== 'closed') await context.close();
      return new Blob(chunks, { type });
    },
  };
}
