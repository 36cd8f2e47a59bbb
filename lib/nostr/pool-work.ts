/** Starts a task when its owner decides to, and returns its result. One task may wait for another. */
export type OwnBackground = <T>(task: () => Promise<T>) => Promise<T>;

/** The work that a pool has under way, so that its owner can halt it and wait for its end. */
export class PoolWork {
  readonly #own: OwnBackground;
  readonly #running = new Set<Promise<unknown>>();
  /** One controller for each task. */
  readonly #halts = new Set<AbortController>();
  #isHalted = false;

  constructor(own: OwnBackground = (task) => task()) {
    this.#own = own;
  }

  get isRunning(): boolean {
    return this.#running.size > 0;
  }

  get isHalted(): boolean {
    return this.#isHalted;
  }

  /** Rejects when the work is halted before the task begins. A running task learns by its signal that it is halted. */
  run<T>(task: (halted: AbortSignal) => Promise<T>): Promise<T> {
    const halt = new AbortController();
    this.#halts.add(halt);
    const running = this.#own(async () => {
      if (this.#isHalted) throw new Error('pool is suspended or closed');
      return task(halt.signal);
    });
    this.#running.add(running);
    const over = () => {
      this.#running.delete(running);
      this.#halts.delete(halt);
    };
    running.then(over, over);
    return running;
  }

  halt(): void {
    this.#isHalted = true;
    for (const halt of this.#halts) halt.abort();
  }

  /** May be called only when nothing is running. */
  goOn(): void {
    this.#isHalted = false;
  }

  /** Resolves when no work is left, including work that begins meanwhile. */
  async join(): Promise<void> {
    while (this.isRunning) await Promise.allSettled(this.#running);
  }
}
