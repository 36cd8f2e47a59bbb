import { drawQrCanvas, type QrDrawing } from './draw-qr-canvas.ts';
import { encodeQr } from './encode-qr.ts';

/** A camera in front of which a test holds codes. */
export function fakeCamera() {
  const canvas = Object.assign(document.createElement('canvas'), { width: 400, height: 400 });
  const context = canvas.getContext('2d');
  // A still canvas gives no frames. This draws a corner over itself.
  const redraw = setInterval(() => context?.drawImage(canvas, 0, 0, 1, 1, 0, 0, 1, 1), 20);
  return {
    stream: canvas.captureStream(),
    show: (text: string, drawing?: QrDrawing) => drawQrCanvas(canvas, encodeQr(text, 'L'), { width: 400, ...drawing }),
    end: () => clearInterval(redraw),
  };
}
