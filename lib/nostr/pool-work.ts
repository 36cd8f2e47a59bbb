/** Starts a task when its owner finds right, and gives its result. One task may wait for another. */
export type OwnBackground = <T>(task: () => Promise<T>) => Promise<T>;

/** What a pool has under way, so that it can be halted and waited for. */
export class PoolWork {
  readonly #own: OwnBackground;
  readonly #running = new Set<Promise<unknown>>();
  /** One for each task. */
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

  /** Fails when the work is halted before the task begins. The task hears by its signal that it is halted later. */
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

  /** Only once nothing is running. */
  goOn(): void {
    this.#isHalted = false;
  }

  /** Resolves when nothing is left, of what begins meanwhile either. */
  async join(): Promise<void> {
    while (this.isRunning) await Promise.allSettled(this.#running);
  }
}
