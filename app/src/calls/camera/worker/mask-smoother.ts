import { HoleFiller } from './hole-filler.ts';
import type { Mask } from './mask.ts';

/** What hardly changes follows slowly, so that outlines do not tremble; what moves is taken as it is. */
const CALM_WEIGHT = 0.34;
const MOVING_DIFFERENCE = 0.4;

/** Takes the masks of a camera's frames, one after the other. */
export class MaskSmoother {
  readonly #holes: HoleFiller | null;
  #last: Mask | null = null;

  constructor({ fillsHoles = true } = {}) {
    this.#holes = fillsHoles ? new HoleFiller() : null;
  }

  /** What it gives is good until the next one comes. */
  push(mask: Mask): Mask {
    const last = this.#last;
    if (last?.width === mask.width && last.height === mask.height) follow(last.data, mask.data);
    else this.#last = { ...mask, data: mask.data.slice() };
    const smoothed = this.#last as Mask;
    return this.#holes?.fill(smoothed) ?? smoothed;
  }

  /** The next one has nothing to do with the last. */
  reset(): void {
    this.#last = null;
  }
}

function follow(smoothed: Float32Array, next: Float32Array): void {
  for (let cell = 0; cell < smoothed.length; cell++) {
    const difference = (next[cell] as number) - (smoothed[cell] as number);
    const moved = Math.min(1, Math.abs(difference) / MOVING_DIFFERENCE);
    smoothed[cell] = (smoothed[cell] as number) + difference * (CALM_WEIGHT + (1 - CALM_WEIGHT) * moved);
  }
}
