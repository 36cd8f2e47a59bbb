import { decodeQR } from 'qr/decode.js';

export type CameraScan = {
  /** Shows what the camera sees. Muted: browsers play nothing by themselves that could make a sound. */
  readonly view: HTMLVideoElement;
  /** Ends the scan and switches the camera off. */
  readonly signal: AbortSignal;
  /** Gets the text of every code, as often as a frame shows it. */
  onText(text: string): void;
};

/** Pages that are not secure have no camera. */
export const cameraAvailable = (page: Document): boolean => mediaOf(page) !== undefined;

const mediaOf = (page: Document): MediaDevices | undefined => page.defaultView?.navigator.mediaDevices;

/** Resolves when the camera runs, or when the scan ended before it did. Fails when there is no camera to be had. */
export async function scanQrWithCamera({ view, signal, onText }: CameraScan): Promise<void> {
  const media = mediaOf(view.ownerDocument);
  if (!media) throw new Error('camera-unavailable');
  // Of several, the one that looks away from the person.
  const stream = await media.getUserMedia({ audio: false, video: { facingMode: { ideal: 'environment' } } });
  const stop = () => {
    for (const track of stream.getTracks()) track.stop();
    view.srcObject = null;
  };
  // The person may have left while the browser asked whether the page may use the camera.
  if (signal.aborted) return stop();
  signal.addEventListener('abort', stop, { once: true });

  try {
    const frame = view.ownerDocument.createElement('canvas').getContext('2d', { willReadFrequently: true });
    if (!frame) throw new Error('canvas-unavailable');
    view.srcObject = stream;
    await view.play();
    const look = () => {
      if (signal.aborted) return;
      const text = readFrame(view, frame);
      if (text) onText(text);
      view.requestVideoFrameCallback(look);
    };
    view.requestVideoFrameCallback(look);
  } catch (error) {
    // Taking the stream away makes `play` fail.
    if (signal.aborted) return;
    stop();
    throw error;
  }
}

/** Also codes that are light on dark. */
function readFrame(view: HTMLVideoElement, frame: CanvasRenderingContext2D): string | null {
  const { videoWidth: width, videoHeight: height } = view;
  if (!width || !height) return null;
  Object.assign(frame.canvas, { width, height });
  frame.drawImage(view, 0, 0);
  try {
    return decodeQR(frame.getImageData(0, 0, width, height)).trim();
  } catch {
    // Most frames show no code.
    return null;
  }
}
