/** Listens to tracks without playing them. */
export type AudioSamples = {
  /** To these, and no longer to any others. */
  follow(tracks: readonly MediaStreamTrack[]): void;
  /** The latest of a track, around 128. They hold until somebody asks again. Null while it is switched off or not followed. */
  of(track: MediaStreamTrack): Uint8Array | null;
  close(): void;
};

const SAMPLES = 1024;

type Meter = {
  readonly source: MediaStreamAudioSourceNode;
  readonly analyser: AnalyserNode;
  /** The engine lets sound from others in only while an element takes it. It may be played elsewhere. */
  readonly silent: HTMLAudioElement;
};

/** The context is made when there is something to listen to. */
export function createAudioSamples(): AudioSamples {
  const meters = new Map<MediaStreamTrack, Meter>();
  const samples = new Uint8Array(SAMPLES);
  let context: AudioContext | null = null;

  function measure(track: MediaStreamTrack): Meter {
    context ??= new AudioContext();
    const stream = new MediaStream([track]);
    const source = context.createMediaStreamSource(stream);
    const analyser = new AnalyserNode(context, { fftSize: SAMPLES });
    source.connect(analyser);
    const silent = Object.assign(new Audio(), { srcObject: stream, muted: true });
    return { source, analyser, silent };
  }

  function follow(tracks: readonly MediaStreamTrack[]): void {
    for (const [track, { source, silent }] of meters) {
      if (tracks.includes(track)) continue;
      source.disconnect();
      silent.srcObject = null;
      meters.delete(track);
    }
    for (const track of tracks) if (!meters.has(track)) meters.set(track, measure(track));
  }

  return {
    follow,
    of(track) {
      const meter = meters.get(track);
      if (!meter || !track.enabled || context?.state !== 'running') return null;
      meter.analyser.getByteTimeDomainData(samples);
      return samples;
    },
    close() {
      follow([]);
      void context?.close();
      context = null;
    },
  };
}

const scaled = (sample: number): number => (sample - 128) / 128;

/** How loud they are: the root mean square, from 0 to 1. */
export function signalLevel(samples: Uint8Array): number {
  const power = samples.reduce((sum, sample) => sum + scaled(sample) ** 2, 0);
  return Math.sqrt(power / samples.length);
}

/** The lowest and the highest sample of each of so many columns, for a drawing. */
export function waveformOf(samples: Uint8Array, columns = 128): readonly number[] {
  const place = (column: number) => Math.floor((column * samples.length) / columns);
  return Array.from({ length: columns }, (_, column) => {
    const part = samples.subarray(place(column), place(column + 1));
    return [scaled(Math.min(...part)), scaled(Math.max(...part))];
  }).flat();
}
