import { startAesGcm } from '../../crypto/aes-gcm.ts';
import { randomBytes } from '../../crypto/bytes.ts';
import { codecPrefixLength, frameIv, openMediaFrame, sealMediaFrame } from './media-frame.ts';

/** What each sender or receiver of a forwarded call hands to the worker. New keys come through `control`. */
export type FrameTransformOptions = {
  readonly key: Uint8Array;
  readonly direction: 'encrypt' | 'decrypt';
  readonly control: MessagePort;
};

type Frame = RTCEncodedVideoFrame | RTCEncodedAudioFrame;
/** Gives the frame as it goes on, or null when it ends here. */
type Protect = (frame: Frame) => Promise<ArrayBuffer | null>;

const KEY_BYTES = 32;
const SALT_BYTES = 8;

async function encrypting(key: Uint8Array): Promise<Protect> {
  const aes = await startAesGcm(key);
  const salt = randomBytes(SALT_BYTES);
  let counter = 0;
  return async (frame) => {
    const isKeyFrame = 'type' in frame && frame.type === 'key';
    const inClear = codecPrefixLength(frame.getMetadata().mimeType ?? '', isKeyFrame);
    if (inClear === null || frame.data.byteLength < inClear) return null;
    return (await sealMediaFrame(new Uint8Array(frame.data), aes, frameIv(salt, counter++), inClear)).buffer;
  };
}

async function decrypting(key: Uint8Array): Promise<Protect> {
  const aes = await startAesGcm(key);
  return async (frame) => (await openMediaFrame(new Uint8Array(frame.data), aes))?.buffer ?? null;
}

const MAKE = { encrypt: encrypting, decrypt: decrypting } as const;

const isKey = (value: unknown): value is Uint8Array => ArrayBuffer.isView(value) && value.byteLength === KEY_BYTES;

export async function protectFrames(
  { readable, writable }: { readonly readable: ReadableStream; readonly writable: WritableStream },
  options: FrameTransformOptions | undefined,
): Promise<void> {
  const make = options && MAKE[options.direction];
  if (!make || !isKey(options.key)) return;
  let protect = make(options.key);
  options.control.onmessage = ({ data }) => {
    if (isKey(data?.key)) protect = make(data.key);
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
