import type { DeviceUse } from '../local-tracks.ts';

/** The camera's frames on their way into the worker, and what comes back as a track. */
export type CameraEnds = {
  readonly track: MediaStreamTrack;
  /** Handed over to the worker. */
  readonly way:
    | { readonly frames: ReadableStream<VideoFrame>; readonly out: WritableStream<VideoFrame> }
    | { readonly port: MessagePort };
};

/** A frame that takes longer than the camera's next one costs none of them. */
const MOST_WAITING = 3;
const FRAMES = 30;

export function openCameraEnds(
  camera: MediaStreamTrack,
  document: Document,
  { signal }: Pick<DeviceUse, 'signal'>,
): CameraEnds {
  if (!('MediaStreamTrackGenerator' in globalThis)) return drawnEnds(camera, document, signal);
  const track = new MediaStreamTrackGenerator({ kind: 'video' });
  const { readable: frames } = new MediaStreamTrackProcessor({ track: camera, maxBufferSize: MOST_WAITING });
  return { track, way: { frames, out: track.writable } };
}

/** For engines that give no frames of a track: a film that nobody sees, and a canvas that is filmed. */
function drawnEnds(camera: MediaStreamTrack, document: Document, signal: AbortSignal): CameraEnds {
  if (!('VideoFrame' in globalThis)) throw new Error('This browser cannot work on pictures.');
  const video = document.createElement('video');
  Object.assign(video, { muted: true, playsInline: true, srcObject: new MediaStream([camera]) });
  void video.play().catch(() => {});
  const canvas = document.createElement('canvas');
  const pen = canvas.getContext('2d', { alpha: false });
  const [track] = canvas.captureStream(FRAMES).getVideoTracks();
  if (!pen || !track) throw new Error('This browser cannot film a canvas.');
  const { port1, port2 } = new MessageChannel();
  let isUnderWay = false;
  port1.onmessage = ({ data: frame }: MessageEvent<VideoFrame | null>) => {
    if (!frame) {
      isUnderWay = false;
      return;
    }
    const { displayWidth: width, displayHeight: height } = frame;
    if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
    pen.drawImage(frame, 0, 0);
    frame.close();
    port1.postMessage(null);
  };
  const timer = setInterval(() => {
    if (isUnderWay || video.readyState < video.HAVE_CURRENT_DATA) return;
    isUnderWay = true;
    const frame = new VideoFrame(video, { timestamp: performance.now() * 1000 });
    port1.postMessage(frame, [frame]);
  }, 1000 / FRAMES);
  signal.addEventListener('abort', () => {
    clearInterval(timer);
    port1.close();
    video.srcObject = null;
  });
  return { track, way: { port: port2 } };
}
