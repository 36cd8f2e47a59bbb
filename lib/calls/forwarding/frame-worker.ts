import { startAesGcm } from '../../crypto/aes-gcm.ts';
import { randomBytes } from '../../crypto/bytes.ts';
import type { FrameRepeats } from './frame-repeats.ts';
import { codecPrefixLength, frameIv, openMediaFrame, readFrameIv, sealMediaFrame } from './media-frame.ts';

/** The device whose media they are, and their key. */
export type FrameKey = { readonly key: Uint8Array; readonly device: string };

/** What each sender or receiver of a forwarded call sends to the worker. Each new `FrameKey` comes through `control`. */
export type FrameTransformOptions = FrameKey & {
  readonly direction: 'encrypt' | 'decrypt';
  readonly control: MessagePort;
};

type Frame = RTCEncodedVideoFrame | RTCEncodedAudioFrame;
/** Returns the frame's new contents, or null to drop it. */
type Protect = (frame: Frame) => Promise<ArrayBuffer | null>;

const KEY_BYTES = 32;
const SALT_BYTES = 8;

async function encrypting({ key }: FrameKey): Promise<Protect> {
  const aes = await startAesGcm(key);
  const salt = randomBytes(SALT_BYTES);
  let counter = 0;
  return async (frame) => {
    const isPicture = 'type' in frame;
    // Firefox does not say which codec a frame has. These are the ones that it prefers
    const { mimeType = isPicture ? 'video/vp8' : 'audio/opus' } = frame.getMetadata();
    const inClear = codecPrefixLength(mimeType, isPicture && frame.type === 'key');
    if (inClear === null || frame.data.byteLength < inClear) return null;
    return (await sealMediaFrame(new Uint8Array(frame.data), aes, frameIv(salt, counter++), inClear)).buffer;
  };
}

async function decrypting({ key, device }: FrameKey, repeats: FrameRepeats): Promise<Protect> {
  const aes = await startAesGcm(key);
  return async (frame) => {
    const sealed = new Uint8Array(frame.data);
    const opened = await openMediaFrame(sealed, aes);
    return opened && repeats.isNew(device, readFrameIv(sealed)) ? opened.buffer : null;
  };
}

const MAKE = { encrypt: encrypting, decrypt: decrypting } as const;

const isKey = (value: unknown): value is Uint8Array => ArrayBuffer.isView(value) && value.byteLength === KEY_BYTES;

/** `repeats` is shared by all media from one forwarder, which could send the frames of one receiver to another. */
export async function protectFrames(
  { readable, writable }: { readonly readable: ReadableStream; readonly writable: WritableStream },
  options: FrameTransformOptions | undefined,
  repeats: FrameRepeats,
): Promise<void> {
  const make = options && MAKE[options.direction];
  if (!make || !isKey(options.key)) return;
  let protect = make(options, repeats);
  options.control.onmessage = ({ data }) => {
    if (isKey(data?.key)) protect = make(data, repeats);
  };
  const frames = new TransformStream<Frame, Frame>({
    async transform(frame, controller) {
      const data = await (await protect)(frame);
      if (!data) return;
      frame.data = data;
      controller.enqueue(frame);
    },
  });
  // ends with its track
  await readable
    .pipeThrough(frames)
    .pipeTo(writable)
    .catch(() => {});
}
