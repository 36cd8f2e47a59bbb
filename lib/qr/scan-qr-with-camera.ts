import { decodeQR } from 'qr/decode.js';

export type CameraScan = {
  /** Shows the camera's picture. It is muted, because browsers start no video automatically that could make a sound. */
  readonly view: HTMLVideoElement;
  /** Ends the scan and switches the camera off. */
  readonly signal: AbortSignal;
  /** Called with the text of every code, for each frame that shows it. */
  onText(text: string): void;
};

/** Insecure pages have no camera. */
export const cameraAvailable = (page: Document): boolean => mediaOf(page) !== undefined;

const mediaOf = (page: Document): MediaDevices | undefined => page.defaultView?.navigator.mediaDevices;

/** Resolves when the camera runs, or when the scan has ended before. Rejects when no camera is available. */
export async function scanQrWithCamera({ view, signal, onText }: CameraScan): Promise<void> {
  const media = mediaOf(view.ownerDocument);
  if (!media) throw new Error('camera-unavailable');
  // Prefers the camera on the back of the device.
  const stream = await media.getUserMedia({ audio: false, video: { facingMode: { ideal: 'environment' } } });
  const stop = () => {
    for (const track of stream.getTracks()) track.stop();
    view.srcObject = null;
  };
  // The person may have left while the browser asked for permission.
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
    // Removing the stream makes `play` fail.
    if (signal.aborted) return;
    stop();
    throw error;
  }
}

/** Also reads codes that are light on dark. */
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
