import { expect, test } from 'vitest';
import { type CreateCanvas, readCanvasPixels, scratchCanvas } from '../../canvas-probe.ts';
import { createAquarium } from './aquarium-backdrop.ts';
import { paintWater } from './painted-water.ts';

const createCanvas: CreateCanvas = (width, height) => new OffscreenCanvas(width, height);

function plain(colour: string, width: number, height: number): Promise<ImageBitmap> {
  const { canvas, ctx } = scratchCanvas(createCanvas, width, height);
  ctx.fillStyle = colour;
  ctx.fillRect(0, 0, width, height);
  return createImageBitmap(canvas);
}

test.each([
  ['its photo', async () => plain('#00f', 16, 9)],
  ['painted water', async () => paintWater(createCanvas)],
])('without pictures of fish, drawn ones swim through %s', async (_, pour) => {
  const water = await pour();
  const aquarium = createAquarium({ createCanvas, random: () => 0, water: () => water, sprites: () => [] });
  const { ctx } = scratchCanvas(createCanvas, 640, 360);
  let withFish = 0;
  for (let now = 0; now < 20_000; now += 100) {
    ctx.drawImage(aquarium.frame(now, { width: 640, height: 360 }) as OffscreenCanvas, 0, 0);
    const pixels = readCanvasPixels(ctx, 640, 240);
    // nothing else there is orange
    if (pixels.some((red, at) => at % 4 === 0 && red - (pixels[at + 2] ?? 0) > 100)) withFish += 1;
  }
  expect(withFish).toBeGreaterThan(50);
});

test('fish swim through the water as soon as there is any', async () => {
  let water: ImageBitmap | null = null;
  const [blue, red] = await Promise.all([plain('#00f', 16, 9), plain('#f00', 16, 10)]);
  const aquarium = createAquarium({ createCanvas, random: () => 0.5, water: () => water, sprites: () => [red] });
  const size = { width: 1280, height: 720 };
  expect(aquarium.frame(0, size)).toBeNull();
  water = blue;

  const { ctx } = scratchCanvas(createCanvas, 640, 360);
  let withFish = 0;
  for (let now = 0; now < 20_000; now += 100) {
    const picture = aquarium.frame(now, size) as OffscreenCanvas;
    expect([picture.width, picture.height]).toEqual([640, 360]);
    if (now % 1000 > 0) continue;
    ctx.drawImage(picture, 0, 0);
    const pixels = readCanvasPixels(ctx, 640, 360);
    if (pixels.some((red, at) => at % 4 === 0 && red - (pixels[at + 1] ?? 0) > 100)) withFish += 1;
  }
  expect(withFish).toBeGreaterThan(5);
  expect(withFish).toBeLessThan(20);
});
