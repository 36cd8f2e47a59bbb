import { CALL_BACKGROUNDS } from '../backgrounds.ts';
import type { CameraChoices } from '../camera-orders.ts';
import type { Canvas, CreateCanvas } from '../canvas-probe.ts';
import { createAquarium } from './aquarium/aquarium-backdrop.ts';
import { paintWater } from './aquarium/painted-water.ts';
import type { Backdrop } from './background-pipeline.ts';

const FISH = ['tang', 'clownfish', 'regal', 'damsel', 'butterfly', 'anthias'];

/**
 * Shows nothing until its picture has loaded. When that fails, an aquarium has water all the same, and any other shows nothing for
 * ever. `base` is the folder of the pictures.
 */
export function loadBackdrop(
  { background, fish }: Pick<CameraChoices, 'background' | 'fish'>,
  createCanvas: CreateCanvas,
  base: string,
): Backdrop {
  let picture: ImageBitmap | Canvas | null = null;
  const sprites: ImageBitmap[] = [];

  async function load(name: string): Promise<ImageBitmap | null> {
    try {
      const answer = await fetch(`${base}${name}.webp`);
      if (!answer.ok) throw new Error(`${answer.status}`);
      return await createImageBitmap(await answer.blob());
    } catch (error) {
      console.warn(`The picture ${name} could not be loaded:`, error);
      return null;
    }
  }

  const isAquarium = fish && CALL_BACKGROUNDS.find(({ id }) => id === background)?.sea;
  void load(background).then((loaded) => {
    picture = loaded ?? (isAquarium ? paintWater(createCanvas) : null);
  });
  if (!isAquarium) return { frame: () => picture };
  for (const name of FISH) void load(`fish/${name}`).then((loaded) => loaded && sprites.push(loaded));
  return createAquarium({ createCanvas, random: Math.random, water: () => picture, sprites: () => sprites });
}
