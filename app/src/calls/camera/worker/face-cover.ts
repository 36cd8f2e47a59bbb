import type { CanvasContext, Size } from '../canvas-probe.ts';

const DRAWN: Size = { width: 200, height: 240 };
const GROUND = '#101820';

/** From the back to the front. */
const SHAPES = [
  [GROUND, 'M0 0H200V240H0Z'],
  ['#273b49', 'M100 8 176 34 190 114 167 199 100 234 33 199 10 114 24 34Z'],
  ['#e3e6dc', 'M100 20 165 44 177 113 156 188 100 220 44 188 23 113 35 44Z'],
  ['#bacdc5', 'M100 20V220L156 188 177 113 165 44Z'],
  ['#224754', 'M34 76 84 86 100 99 116 86 166 76 159 115 115 126 100 117 85 126 41 115Z'],
  [GROUND, 'M44 88 80 95 87 106 50 103ZM156 88 120 95 113 106 150 103Z'],
  ['#36877e', 'M100 91 114 148 100 157 86 148Z'],
  ['#224754', 'M65 169H82V181H65ZM92 173H108V185H92ZM118 169H135V181H118Z'],
  ['#36877e', 'M78 200 100 211 122 200 100 204Z'],
] as const;

const OF_HEIGHT = 0.8;
const OF_WIDTH = 0.7;

/** A drawn face in place of the whole picture. Nothing of the camera is in it. */
export function drawFaceCover(ctx: CanvasContext, { width, height }: Size): void {
  ctx.reset();
  ctx.fillStyle = GROUND;
  ctx.fillRect(0, 0, width, height);
  const tall = OF_HEIGHT * height;
  const wide = Math.min(OF_WIDTH * width, (tall * DRAWN.width) / DRAWN.height);
  ctx.translate((width - wide) / 2, (height - tall) / 2);
  ctx.scale(wide / DRAWN.width, tall / DRAWN.height);
  for (const [colour, path] of SHAPES) {
    ctx.fillStyle = colour;
    ctx.fill(new Path2D(path));
  }
}
