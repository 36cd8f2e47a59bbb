/** A camera or microphone that a person tries out before anybody else sees or hears them. */
export interface DeviceTest {
  readonly state: 'off' | 'starting' | 'on';
  start(): Promise<void>;
  /** Also while the browser still asks for permission: what comes later is switched off at once. */
  stop(): void;
}

export type DeviceTestNeeds = {
  open(): Promise<MediaStream>;
  /** Shows what the device gives, and returns how to end that. */
  use(stream: MediaStream): () => void;
  onChange(): void;
  onFailure(): void;
};

export function createDeviceTest({ open, use, onChange, onFailure }: DeviceTestNeeds): DeviceTest {
  let state: DeviceTest['state'] = 'off';
  /** Raised with each start and stop, so that a late answer knows that it is late. */
  let attempt = 0;
  let end = () => {};

  function stop(): void {
    attempt += 1;
    end();
    end = () => {};
    change('off');
  }

  function change(next: DeviceTest['state']): void {
    if (state === next) return;
    state = next;
    onChange();
  }

  return {
    get state() {
      return state;
    },
    async start() {
      stop();
      const own = attempt;
      change('starting');
      try {
        const stream = await open();
        if (own !== attempt) return endTracks(stream);
        end = () => endTracks(stream);
        const endUse = use(stream);
        end = () => {
          endUse();
          endTracks(stream);
        };
        for (const track of stream.getTracks()) track.addEventListener('ended', () => own === attempt && stop());
        change('on');
      } catch (error) {
        if (own !== attempt) return;
        console.warn('A device could not be tried out:', error);
        stop();
        onFailure();
      }
    },
    stop,
  };
}

function endTracks(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop();
}

const FFT_SIZE = 256;
const LOOK_MS = 100;
/** Speech stays far below what a microphone can take. */
const AMPLIFIED = 3;

/** Tells how loud it is, from 0 to 1, until the returned end. */
export function watchLevel(stream: MediaStream, onLevel: (level: number) => void): () => void {
  const audio = new AudioContext();
  const analyser = new AnalyserNode(audio, { fftSize: FFT_SIZE });
  audio.createMediaStreamSource(stream).connect(analyser);
  const samples = new Float32Array(FFT_SIZE);
  const timer = setInterval(() => {
    analyser.getFloatTimeDomainData(samples);
    const power = samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length;
    onLevel(Math.min(1, AMPLIFIED * Math.sqrt(power)));
  }, LOOK_MS);
  return () => {
    clearInterval(timer);
    onLevel(0);
    void audio.close();
  };
}
