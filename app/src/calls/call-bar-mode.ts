/** How much room the call gets: for pictures, for its buttons alone, or none. */
export type CallBarMode = 'live' | 'controls' | 'resting';

export type CallBarState = { readonly pictures: boolean; readonly mineOn: boolean };

export function callBarMode({ pictures, mineOn }: CallBarState): CallBarMode {
  if (!mineOn) return 'resting';
  return pictures ? 'live' : 'controls';
}

const HELD_MS = 1000;

/** Keeps everything in its place when pictures stop for a moment. */
export class CallBarSettler {
  #shown: CallBarMode = 'resting';
  #askedAt: number | null = null;

  get shown(): CallBarMode {
    return this.#shown;
  }

  /** When it has to be asked again, in milliseconds. */
  get due(): number | null {
    return this.#askedAt === null ? null : this.#askedAt + HELD_MS;
  }

  settle(wanted: CallBarMode, now: number): CallBarMode {
    const waits = this.#shown === 'live' && wanted === 'controls';
    if (waits) this.#askedAt ??= now;
    if (waits && this.due !== null && now < this.due) return this.#shown;
    this.#askedAt = null;
    this.#shown = wanted;
    return wanted;
  }
}
