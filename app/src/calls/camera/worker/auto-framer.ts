import { clamp } from '../../../../../lib/clamp.ts';
import type { Mask } from './mask.ts';

/** A part of the picture, as shares of its width and height. */
export type Crop = { readonly x: number; readonly y: number; readonly width: number; readonly height: number };

export const FULL_FRAME: Crop = { x: 0, y: 0, width: 1, height: 1 };

/** Looked at in a mask: every so many cells, of which so many must show the person. */
const STEP = 4;
const SURE = 0.5;
const FEWEST = 0.03;
/** What stands further out than nearly all of the person is a hand, or a mistake. */
const TRIMMED = 0.02;

/** The part of the picture with the person in it, or null when no person is to be seen. */
export function personBounds({ width, height, data }: Mask): Crop | null {
  const columns = new Array<number>(Math.ceil(width / STEP)).fill(0);
  const rows = new Array<number>(Math.ceil(height / STEP)).fill(0);
  let count = 0;
  for (let row = 0; row < rows.length; row++) {
    for (let column = 0; column < columns.length; column++) {
      if ((data[row * STEP * width + column * STEP] as number) < SURE) continue;
      columns[column] = (columns[column] as number) + 1;
      rows[row] = (rows[row] as number) + 1;
      count += 1;
    }
  }
  if (count === 0 || count < FEWEST * columns.length * rows.length) return null;
  const across = trimmed(columns, count, width);
  const down = trimmed(rows, count, height);
  return { x: across.from, y: down.from, width: across.size, height: down.size };
}

function trimmed(bins: readonly number[], count: number, cells: number) {
  const first = firstFilled(bins, count);
  const last = Math.max(first, bins.length - 1 - firstFilled([...bins].reverse(), count));
  const from = (first * STEP) / cells;
  return { from, size: Math.min(1, ((last + 1) * STEP) / cells) - from };
}

function firstFilled(bins: readonly number[], count: number): number {
  let sum = 0;
  return bins.findIndex((bin) => {
    sum += bin;
    return sum > TRIMMED * count;
  });
}

/** So much of the picture the person takes up, and so much closer it comes at most. */
const PERSON_SHARE = 0.55;
const LARGEST_ZOOM = 1.6;
/** The head is above the middle of a person. */
const LOOK_UP = 0.1;
const LEAST_MOVE = 0.05;
const LOST_AFTER_FRAMES = 30;
/** The part of the remaining way that the picture moves in each frame. */
const SPEED = 0.06;
const ARRIVED = 0.0005;

/** Keeps the person in the middle, as a camera operator would: calmly, and only when it is worth it. */
export class AutoFramer {
  #current = FULL_FRAME;
  #target = FULL_FRAME;
  #framesWithout = 0;

  next(person: Crop | null): Crop {
    if (person) {
      this.#framesWithout = 0;
      const wanted = around(person);
      const moves = (['x', 'y', 'width'] as const).map((side) => Math.abs(wanted[side] - this.#target[side]));
      if (Math.max(...moves) > LEAST_MOVE) this.#target = wanted;
    } else if (++this.#framesWithout > LOST_AFTER_FRAMES) {
      this.#target = FULL_FRAME;
    }
    const [from, to] = [this.#current, this.#target];
    this.#current = {
      x: towards(from.x, to.x),
      y: towards(from.y, to.y),
      width: towards(from.width, to.width),
      height: towards(from.height, to.height),
    };
    return this.#current;
  }

  reset(): void {
    this.#current = FULL_FRAME;
    this.#target = FULL_FRAME;
    this.#framesWithout = 0;
  }
}

function around({ x, y, width }: Crop): Crop {
  const side = clamp(width / PERSON_SHARE, 1 / LARGEST_ZOOM, 1);
  const inside = (start: number) => clamp(start, 0, 1 - side);
  return { x: inside(x + width / 2 - side / 2), y: inside(y - LOOK_UP * side), width: side, height: side };
}

function towards(from: number, to: number): number {
  const next = from + (to - from) * SPEED;
  return Math.abs(to - next) < ARRIVED ? to : next;
}
