import { clamp } from '../../../../../../lib/clamp.ts';

/** Lengths are shares of the picture's width, `y` one of its height. */
export type Fish = {
  /** Out of sight below -0.18 and above 1.18. */
  x: number;
  readonly y: number;
  /** To the right or to the left. */
  readonly direction: 1 | -1;
  /** In a second. */
  readonly speed: number;
  readonly size: number;
  /** How far and how fast it goes up and down, and where in that it begins. */
  readonly bob: number;
  readonly bobRate: number;
  readonly phase: number;
  /** How fast the fins of a drawn one beat. */
  readonly wagRate: number;
  /** The colours of a drawn one. */
  readonly palette: number;
  /** Which kind it is: from 0 to 1. */
  readonly variant: number;
};

const EDGE = 0.18;
const MOST_FISH = 3;
const FIRST_AFTER_MS = 900;
const LEAST_GAP_MS = 4000;
const MOST_GAP_MS = 12_000;
/** Whoever has not looked for longer sees no fish jump. */
const LONGEST_STEP_MS = 100;

export const SMALLEST_FISH = 0.045;
export const LARGEST_FISH = 0.087;

const PALETTES = 5;

/** Now and then a fish swims past. */
export class AquariumShoal {
  readonly #random: () => number;
  #last: number | null = null;
  #next = FIRST_AFTER_MS;
  elapsedMs = 0;
  fish: readonly Fish[] = [];

  constructor(random: () => number) {
    this.#random = random;
  }

  advance(now: number): void {
    const step = clamp(now - (this.#last ?? now), 0, LONGEST_STEP_MS);
    this.#last = now;
    this.elapsedMs += step;
    for (const each of this.fish) each.x += (each.direction * each.speed * step) / 1000;
    this.fish = this.fish.filter(({ x }) => x >= -EDGE && x <= 1 + EDGE);
    while (this.elapsedMs >= this.#next) {
      if (this.fish.length < MOST_FISH) this.fish = [...this.fish, this.#hatch()];
      this.#next = this.elapsedMs + this.#between(LEAST_GAP_MS, MOST_GAP_MS);
    }
  }

  #hatch(): Fish {
    const direction = this.#random() < 0.5 ? 1 : -1;
    return {
      x: direction === 1 ? -EDGE : 1 + EDGE,
      direction,
      y: this.#between(0.2, 0.78),
      speed: this.#between(0.034, 0.067),
      size: this.#between(SMALLEST_FISH, LARGEST_FISH),
      bob: this.#between(0.004, 0.013),
      bobRate: this.#between(0.6, 1.3),
      wagRate: this.#between(3.2, 5.4),
      phase: this.#between(0, 2 * Math.PI),
      variant: this.#random(),
      palette: Math.floor(this.#random() * PALETTES),
    };
  }

  #between = (from: number, to: number) => from + this.#random() * (to - from);
}
