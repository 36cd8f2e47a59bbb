import { expect, test } from 'vitest';
import { canonicalLogoImage, logoDataUrl, parseLogoRecord } from './logo-image.ts';

async function paint(type: string, side: number, isSolid: boolean): Promise<Uint8Array> {
  const canvas = new OffscreenCanvas(side, side);
  const context = canvas.getContext('2d') as OffscreenCanvasRenderingContext2D;
  context.fillStyle = 'teal';
  context.fillRect(0, 0, side, isSolid ? side : side / 2);
  const blob = await canvas.convertToBlob({ type, quality: 0.8 });
  return new Uint8Array(await blob.arrayBuffer());
}

test.each([
  ['image/png', true],
  ['image/png', false],
  ['image/webp', true],
  ['image/webp', false],
])('a canvas makes a logo as %s, opaque: %s', async (type, isSolid) => {
  const record = canonicalLogoImage(await paint(type, 64, isSolid), type);
  expect(record).toMatchObject({ mime: type, width: 64, height: 64 });
  expect(parseLogoRecord(record)).toEqual(record);
  const image = new Image();
  image.src = logoDataUrl(record);
  await image.decode();
  expect(image.naturalWidth).toBe(64);
});
