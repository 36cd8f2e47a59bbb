import { createFrameQueue, type FrameQueue } from './frame-queue.ts';

/** Sent to this worker for each path of sound or pictures, before any frame passes there. */
export type CarriedWay = {
  readonly name: string;
  readonly isPicture: boolean;
  /** Blank media that is written here comes out encoded at this device's sender for the path. */
  readonly blanks: WritableStream<VideoFrame | AudioData>;
};

/** Says to which path a receiver or a sender belongs, and at which end. */
export type CarriedEnd = { readonly name: string; readonly end: 'receiver' | 'sender' };

type Frame = RTCEncodedVideoFrame | RTCEncodedAudioFrame;
type Transformer = {
  readonly readable: ReadableStream<Frame>;
  readonly writable: WritableStream<Frame>;
  readonly options: CarriedEnd;
  sendKeyFrameRequest(): Promise<void>;
};
type Way = {
  readonly queue: FrameQueue<Frame>;
  /** The latest ones, because connections are opened one after the other. */
  receiver: Transformer | null;
  sender: Transformer | null;
};

const SIDE = 32;
const SAMPLE_RATE = 48_000;
/** 20 ms, which is the length of one encoded frame. */
const SAMPLES = 960;
/** After this many bytes the page is told how much has passed. */
const TOLD_BYTES = 65_536;

const ways = new Map<string, Way>();
/** The writer for each frame, because the engine accepts a frame only where it came from. */
const homes = new WeakMap<Frame, WritableStreamDefaultWriter<Frame>>();
let untold = 0;

function blank(isPicture: boolean): VideoFrame | AudioData {
  const timestamp = performance.now() * 1000;
  if (!isPicture) {
    const data = new Float32Array(SAMPLES);
    return new AudioData({
      format: 'f32',
      sampleRate: SAMPLE_RATE,
      numberOfFrames: SAMPLES,
      numberOfChannels: 1,
      timestamp,
      data,
    });
  }
  const picture = new Uint8Array((SIDE * SIDE * 3) / 2);
  return new VideoFrame(picture, { format: 'I420', codedWidth: SIDE, codedHeight: SIDE, timestamp });
}

function openWay({ name, isPicture, blanks }: CarriedWay): void {
  const writer = blanks.getWriter();
  const way: Way = {
    receiver: null,
    sender: null,
    queue: createFrameQueue<Frame>({
      isPicture,
      nowMs: () => performance.now(),
      makeCarrier() {
        const frame = blank(isPicture);
        // the connection has just closed
        writer.write(frame).catch(() => frame.close());
      },
      askWhole: () => void way.receiver?.sendKeyFrameRequest().catch(() => {}),
      pass(carrier, arrived) {
        for (const frame of [carrier, arrived])
          homes
            .get(frame)
            ?.write(frame)
            .catch(() => {});
        count(carrier.data.byteLength);
      },
    }),
  };
  ways.set(name, way);
}

function count(bytes: number): void {
  untold += bytes;
  if (untold < TOLD_BYTES) return;
  self.postMessage(untold);
  untold = 0;
}

async function join(transformer: Transformer): Promise<void> {
  const { name, end } = transformer.options;
  const way = ways.get(name);
  if (!way) return;
  const writer = transformer.writable.getWriter();
  const reader = transformer.readable.getReader();
  const { queue } = way;
  const take = end === 'receiver' ? queue.arrive : queue.carry;
  let hasBegun = false;
  for (let next = await reader.read(); !next.done; next = await reader.read()) {
    // the previous one continues until this one has its first frame
    if (!hasBegun) way[end] = transformer;
    hasBegun = true;
    if (way[end] !== transformer) continue;
    homes.set(next.value, writer);
    take(next.value);
  }
}

self.addEventListener('message', ({ data }: MessageEvent<CarriedWay>) => openWay(data));
self.addEventListener('rtctransform', (event) => {
  const { transformer } = event as Event & { readonly transformer: Transformer };
  join(transformer).catch(() => {}); // ends with its connection
});
