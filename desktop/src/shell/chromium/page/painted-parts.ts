import type { Rect } from '../../shell.ts';
import type { LayerPort } from './layer-port.ts';

/** How fine the shapes are, in CSS pixels. Finer ones would cost more, and look the same to the person. */
const STEP = 2;
/** A point counts as painted when it is at least half opaque. */
const SEEN = 128;

type Run = { readonly from: number; readonly to: number; readonly top: number };

/** Tells where something is painted on the canvases of a window, whenever one of them is painted anew. */
export function startPaintedParts(port: LayerPort): void {
  port.on('tell-painted', () => {
    const pen = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true });
    let latest = '';
    function look(): void {
      const parts = pen ? [...document.querySelectorAll('canvas')].flatMap((canvas) => partsOf(canvas, pen)) : [];
      const now = JSON.stringify(parts);
      if (now === latest) return;
      latest = now;
      port.send({ is: 'painted', parts });
    }
    // the page sets a canvas's size before it paints it anew
    const changes = { attributes: true, attributeFilter: ['width', 'height'], childList: true, subtree: true };
    new MutationObserver(look).observe(document, changes);
    look();
  });
}

function partsOf(canvas: HTMLCanvasElement, pen: OffscreenCanvasRenderingContext2D): readonly Rect[] {
  const { left, top } = canvas.getBoundingClientRect();
  const [width, height] = [Math.ceil(canvas.clientWidth / STEP), Math.ceil(canvas.clientHeight / STEP)];
  if (width === 0 || height === 0 || canvas.width === 0 || canvas.height === 0) return [];
  Object.assign(pen.canvas, { width, height });
  pen.drawImage(canvas, 0, 0, width, height);
  const { data } = pen.getImageData(0, 0, width, height);
  return joinRuns(height, (row) => runsIn(data, row, width)).map((part) => ({
    x: Math.round(left) + part.x * STEP,
    y: Math.round(top) + part.y * STEP,
    width: part.width * STEP,
    height: part.height * STEP,
  }));
}

function runsIn(
  pixels: Uint8ClampedArray,
  row: number,
  width: number,
): readonly (readonly [from: number, to: number])[] {
  const runs: (readonly [number, number])[] = [];
  let from = -1;
  for (let x = 0, at = 4 * row * width + 3; x <= width; x++, at += 4) {
    const isSeen = x < width && (pixels[at] as number) >= SEEN;
    if (isSeen && from < 0) from = x;
    if (isSeen || from < 0) continue;
    runs.push([from, x]);
    from = -1;
  }
  return runs;
}

/** Runs that go on in the next row become one rectangle. */
function joinRuns(height: number, runsOf: (row: number) => ReturnType<typeof runsIn>): readonly Rect[] {
  const parts: Rect[] = [];
  let open = new Map<string, Run>();
  for (let row = 0; row <= height; row++) {
    const next = new Map<string, Run>();
    for (const [from, to] of row < height ? runsOf(row) : []) {
      const key = `${from} ${to}`;
      next.set(key, open.get(key) ?? { from, to, top: row });
      open.delete(key);
    }
    for (const { from, to, top } of open.values()) parts.push({ x: from, y: top, width: to - from, height: row - top });
    open = next;
  }
  return parts;
}
