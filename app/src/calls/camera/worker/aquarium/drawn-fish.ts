import type { CanvasContext } from '../../canvas-probe.ts';
import type { Fish } from './shoal.ts';

const COLOURS = [
  { body: '#ff8a3d', belly: '#ffd2a8', fin: '#e8641f', stripe: '#fff4e8' },
  { body: '#ffd23f', belly: '#fff0a8', fin: '#f0a80f', stripe: '#3a2a10' },
  { body: '#49b7ff', belly: '#bfe6ff', fin: '#ffd23f', stripe: '#0b5e90' },
  { body: '#ff5fa2', belly: '#ffc4dc', fin: '#c92f72', stripe: '#fff0f6' },
  { body: '#6fe3b0', belly: '#c9f6e2', fin: '#2aa579', stripe: '#0d4d3a' },
] as const;

/** How high its body is, for its length. */
const HIGH = 0.3;

/** A fish that needs no picture, around the middle of the canvas and swimming to the right. */
export function drawPlainFish(
  ctx: CanvasContext,
  { palette, wagRate, phase }: Fish,
  long: number,
  seconds: number,
): void {
  const { body, belly, fin, stripe } = COLOURS[palette % COLOURS.length] as (typeof COLOURS)[number];
  const wag = Math.sin(seconds * wagRate + phase) * 0.08;
  const fill = (colour: string, draw: () => void) => {
    ctx.fillStyle = colour;
    ctx.beginPath();
    draw();
    ctx.fill();
  };
  const round = (x: number, y: number, wide: number, high: number) => ctx.ellipse(x, y, wide, high, 0, 0, 2 * Math.PI);
  const corners = (...points: readonly (readonly [x: number, y: number])[]) => {
    for (const [x, y] of points) ctx.lineTo(x, y);
  };
  ctx.scale(long, long);
  fill(fin, () => corners([-0.42, 0], [-0.7, wag - 0.22], [-0.62, wag], [-0.7, wag + 0.22]));
  fill(fin, () => corners([-0.2, -0.22], [-0.08 + wag, -0.42], [0.18, -0.24]));
  fill(body, () => round(0, 0, 0.5, HIGH));
  fill(belly, () => round(0.04, 0.1, 0.36, 0.15));
  const { globalAlpha } = ctx;
  ctx.globalAlpha = 0.75 * globalAlpha;
  fill(stripe, () => round(0.1, 0, 0.04, 0.9 * HIGH));
  ctx.globalAlpha = globalAlpha;
  fill('#10222e', () => round(0.32, -0.06, 0.035, 0.035));
}
