import { drawQrCanvas, type QrDrawing } from './draw-qr-canvas.ts';
import { encodeQr } from './encode-qr.ts';

/** A camera that sees the codes of a test. */
export function fakeCamera() {
  const canvas = Object.assign(document.createElement('canvas'), { width: 400, height: 400 });
  const context = canvas.getContext('2d');
  // A still canvas produces no frames, so this redraws one corner.
  const redraw = setInterval(() => context?.drawImage(canvas, 0, 0, 1, 1, 0, 0, 1, 1), 20);
  return {
    stream: canvas.captureStream(),
    show: (text: string, drawing?: QrDrawing) => drawQrCanvas(canvas, encodeQr(text, 'L'), { width: 400, ...drawing }),
    end: () => clearInterval(redraw),
  };
}
