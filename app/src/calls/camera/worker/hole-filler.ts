import type { Mask } from './mask.ts';

/** Surer than this, a cell counts as the person. */
const PERSON = 0.55;
const FILLED = 0.9;
/** What is larger is no hole, but the room seen through an arm on a hip. */
const LARGEST_HOLE = 0.12;

/** Closes small holes in a person, such as a shirt that the cut-out takes for the wall. */
export class HoleFiller {
  #filled = new Float32Array();
  /** Cells that belong to a part of the background that is known already. */
  #seen = new Uint8Array();
  /** The cells of one part, in the order in which they were found. */
  #part = new Uint32Array();

  /** What it gives is good until the next call. */
  fill({ width, height, data }: Mask): Mask {
    if (this.#filled.length !== data.length) {
      this.#filled = new Float32Array(data.length);
      this.#seen = new Uint8Array(data.length);
      this.#part = new Uint32Array(data.length);
    }
    this.#filled.set(data);
    this.#seen.fill(0);
    for (let x = 0; x < width; x++) {
      this.#findPart(x, width);
      this.#findPart((height - 1) * width + x, width);
    }
    for (let y = 0; y < height; y++) {
      this.#findPart(y * width, width);
      this.#findPart((y + 1) * width - 1, width);
    }
    const largest = Math.floor(data.length * LARGEST_HOLE);
    for (let cell = 0; cell < data.length; cell++) {
      const size = this.#findPart(cell, width);
      if (size > largest) continue;
      for (let index = 0; index < size; index++) this.#filled[this.#part[index] as number] = FILLED;
    }
    return { width, height, data: this.#filled };
  }

  /** Puts the background around this cell into `#part`, and gives its size: 0 for the person, and for what was found before. */
  #findPart(start: number, width: number): number {
    let size = this.#add(start, 0);
    for (let index = 0; index < size; index++) {
      const cell = this.#part[index] as number;
      const x = cell % width;
      if (x > 0) size = this.#add(cell - 1, size);
      if (x < width - 1) size = this.#add(cell + 1, size);
      if (cell >= width) size = this.#add(cell - width, size);
      if (cell < this.#seen.length - width) size = this.#add(cell + width, size);
    }
    return size;
  }

  #add(cell: number, size: number): number {
    if (this.#seen[cell] !== 0 || (this.#filled[cell] as number) >= PERSON) return size;
    this.#seen[cell] = 1;
    this.#part[size] = cell;
    return size + 1;
  }
}
