import { getGlobalLiteRtPromise, loadAndCompile, loadLiteRt, supportsFeature, Tensor } from '@litertjs/core';
import { type CreateCanvas, readCanvasPixels } from '../canvas-probe.ts';
import { files } from './camera-runtime-pin.json' with { type: 'json' };
import type { Segmenter } from './person-finder.ts';

/** In cells: what the model takes, and what it answers. */
const SIDE = 256;
const CELLS = SIDE * SIDE;

const PINNED = new Map(Object.entries(files));

/** Each file lies under its digest, so that none is ever taken for that of another version. */
function pinnedAddress(base: string, name: string): string {
  const digest = PINNED.get(name);
  if (!digest) throw new Error('Unknown camera runtime');
  return `${base}runtime/${digest}/${name}`;
}

/** Where the runtime looks for what belongs to its script. It clears this when it has loaded. */
declare global {
  var Module: { locateFile(name: string): string } | undefined;
}

/** `base` is the folder of the program's own files for this. Works in classic workers only: the runtime is no module. */
export async function loadSegmenter(createCanvas: CreateCanvas, base: string): Promise<Segmenter> {
  if (!getGlobalLiteRtPromise()) {
    globalThis.Module = { locateFile: (name) => pinnedAddress(base, name) };
    const build = (await supportsFeature('relaxedSimd')) ? 'litert_wasm_internal.js' : 'litert_wasm_compat_internal.js';
    await loadLiteRt(pinnedAddress(base, build));
  }
  const model = await loadAndCompile(`${base}selfie_segmenter.tflite`, { accelerator: 'wasm' });
  const ctx = createCanvas(SIDE, SIDE).getContext('2d', {
    willReadFrequently: true,
  }) as OffscreenCanvasRenderingContext2D;
  const colours = new Float32Array(CELLS * 3);

  return {
    async segment(picture) {
      ctx.drawImage(picture, 0, 0, SIDE, SIDE);
      const pixels = readCanvasPixels(ctx, SIDE, SIDE);
      for (let cell = 0; cell < CELLS; cell++) {
        for (let colour = 0; colour < 3; colour++) {
          colours[cell * 3 + colour] = (pixels[cell * 4 + colour] as number) / 255;
        }
      }
      const input = new Tensor(colours, [1, SIDE, SIDE, 3]);
      const answers = await model.run(input).finally(() => input.delete());
      try {
        // its memory goes with the answer
        const data = (answers[0] as Tensor).toTypedArray().slice() as Float32Array;
        if (data.length !== CELLS || !data.every((value) => value >= 0 && value <= 1)) {
          throw new Error('Invalid foreground mask');
        }
        return { width: SIDE, height: SIDE, data };
      } finally {
        for (const answer of answers) answer.delete();
      }
    },
    close: () => model.delete(),
  };
}
