import type { QrSymbol } from './encode-qr.ts';

export type QrDrawing = {
  /** The white border on each side, in modules. Scanners need it. */
  readonly quietZone?: number;
  /** The width of the whole square in pixels. At least one for each module. */
  readonly width?: number;
  readonly dark?: string;
  readonly light?: string;
};

const PIXELS_A_MODULE = 8;

/** Sets the canvas's size, and paints all of it. */
export function drawQrCanvas(canvas: HTMLCanvasElement, symbol: QrSymbol, drawing: QrDrawing = {}): void {
  const { quietZone = 4, dark = '#000', light = '#fff' } = drawing;
  const modules = symbol.length + 2 * quietZone;
  const width = drawing.width ?? modules * PIXELS_A_MODULE;
  if (width < modules) throw new Error(`A QR code of ${modules} modules needs as many pixels.`);
  canvas.width = canvas.height = width;
  const context = canvas.getContext('2d');
  if (!context) throw new Error('canvas-unavailable');

  context.fillStyle = light;
  context.fillRect(0, 0, width, width);
  context.fillStyle = dark;
  // Rounds to whole pixels, because half-covered ones would leave grey lines between the modules.
  const edge = (module: number) => Math.round(((module + quietZone) * width) / modules);
  symbol.forEach((row, y) => {
    row.forEach((isDark, x) => {
      if (isDark) context.fillRect(edge(x), edge(y), edge(x + 1) - edge(x), edge(y + 1) - edge(y));
    });
  });
}
