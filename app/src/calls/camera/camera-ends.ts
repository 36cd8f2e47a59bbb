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
const FRAMES_PER_SECOND = 30;

export function openCameraEnds(
  camera: MediaStreamTrack,
  document: Document,
  { signal }: Pick<DeviceUse, 'signal'>,
): CameraEnds {
  if (typeof MediaStreamTrackGenerator === 'undefined') return openDrawnEnds(camera, document, signal);
  const track = new MediaStreamTrackGenerator({ kind: 'video' });
  const { readable: frames } = new MediaStreamTrackProcessor({ track: camera, maxBufferSize: MOST_WAITING });
  return { track, way: { frames, out: track.writable } };
}

/** Only Chromium gives the frames of a track. Elsewhere a video plays them unseen, and what comes back is filmed from a canvas. */
function openDrawnEnds(camera: MediaStreamTrack, document: Document, signal: AbortSignal): CameraEnds {
  const canvas = document.createElement('canvas');
  const pen = canvas.getContext('2d', { alpha: false });
  const [track] =
    typeof VideoFrame !== 'undefined' && pen ? canvas.captureStream(FRAMES_PER_SECOND).getVideoTracks() : [];
  if (!pen || !track) throw new DOMException('This browser cannot work on pictures.', 'NotSupportedError');

  const video = document.createElement('video');
  Object.assign(video, { muted: true, playsInline: true, srcObject: new MediaStream([camera]) });
  video.play().catch(() => {}); // the camera was switched off before it began

  const { port1: port, port2 } = new MessageChannel();
  /** The worker has asked for a frame that it has not got yet. */
  let isAsked = false;
  port.onmessage = ({ data: frame }: MessageEvent<VideoFrame | null>) => {
    if (!frame) {
      isAsked = true;
      return;
    }
    const { displayWidth: width, displayHeight: height } = frame;
    if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
    pen.drawImage(frame, 0, 0);
    frame.close();
    port.postMessage(null);
  };
  // a hidden page gets no word of a film's frames, so a timer takes them
  const timer = setInterval(() => {
    if (!isAsked || video.readyState < video.HAVE_CURRENT_DATA) return;
    const frame = new VideoFrame(video, { timestamp: performance.now() * 1000 });
    port.postMessage(frame, [frame]);
    isAsked = false;
  }, 1000 / FRAMES_PER_SECOND);
  signal.addEventListener('abort', () => {
    clearInterval(timer);
    port.close();
    video.srcObject = null;
  });
  return { track, way: { port: port2 } };
}
