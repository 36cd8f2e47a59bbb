import { CALL_BACKGROUNDS } from '../backgrounds.ts';
import type { CameraChoices } from '../camera-orders.ts';
import type { CreateCanvas } from '../canvas-probe.ts';
import { createAquarium } from './aquarium/aquarium-backdrop.ts';
import type { Backdrop } from './background-pipeline.ts';

const FISH = ['tang', 'clownfish', 'regal', 'damsel', 'butterfly', 'anthias'];

/** Shows nothing until its picture has loaded, and for ever when that fails. `base` is the folder of the pictures. */
export function loadBackdrop(
  { background, fish }: Pick<CameraChoices, 'background' | 'fish'>,
  createCanvas: CreateCanvas,
  base: string,
): Backdrop {
  let picture: ImageBitmap | null = null;
  const sprites: ImageBitmap[] = [];

  /** What is missing leaves its place empty. */
  async function load(name: string, use: (loaded: ImageBitmap) => void): Promise<void> {
    try {
      const answer = await fetch(`${base}${name}.webp`);
      if (!answer.ok) throw new Error(`${answer.status}`);
      use(await createImageBitmap(await answer.blob()));
    } catch (error) {
      console.warn(`The picture ${name} could not be loaded:`, error);
    }
  }

  void load(background, (loaded) => {
    picture = loaded;
  });
  if (!fish || !CALL_BACKGROUNDS.find(({ id }) => id === background)?.sea) return { frame: () => picture };
  for (const name of FISH) void load(`fish/${name}`, (loaded) => sprites.push(loaded));
  return createAquarium({ createCanvas, random: Math.random, water: () => picture, sprites: () => sprites });
}
