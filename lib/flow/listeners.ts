/** A list of listeners. A listener that fails does not keep the news from the others. */
export type Listeners<Args extends readonly unknown[] = []> = {
  /** Returns a function that removes the listener. A listener that was added twice is called twice. */
  add(listener: (...args: Args) => void): () => void;
  /** A listener that is removed during the call gets nothing more. One that is added during it gets the next news. */
  tell(...args: Args): void;
  readonly size: number;
  clear(): void;
};

/** `part` names the caller's part of the program in the log, such as "relay pool". */
export function createListeners<Args extends readonly unknown[] = []>(part?: string): Listeners<Args> {
  const listeners = new Set<(...args: Args) => void>();
  return {
    add(listener) {
      // two callers may add the same function, and each removes only its own
      const own = (...args: Args) => listener(...args);
      listeners.add(own);
      return () => void listeners.delete(own);
    },
    tell(...args) {
      for (const listener of [...listeners]) {
        if (listeners.has(listener)) runGuarded(() => listener(...args), part);
      }
    },
    get size() {
      return listeners.size;
    },
    clear: () => listeners.clear(),
  };
}

/**
 * The same functions, guarded: an error in one of them is logged and does not reach the caller. For listeners that are given by
 * name, such as `{ closed, removed }`.
 */
export function guardCalls<Calls extends object>(calls: Calls, part?: string): Calls {
  const guarded = Object.entries(calls).map(([name, call]) => [
    name,
    call && ((...args: unknown[]) => runGuarded(() => call(...args), part)),
  ]);
  return Object.fromEntries(guarded);
}

/** Runs a listener. Its error is logged and does not stop the caller's own work. */
export function runGuarded(run: () => void, part?: string): void {
  try {
    run();
  } catch (error) {
    console.error(part ? `${part}: a listener failed:` : 'A listener failed:', error);
  }
}
