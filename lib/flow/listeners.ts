/** Those who want to hear of something. One that fails keeps the news from none of the others. */
export type Listeners<Args extends readonly unknown[] = []> = {
  /** Gives the end of listening. Who comes twice hears everything twice. */
  add(listener: (...args: Args) => void): () => void;
  /** Whoever leaves meanwhile hears nothing more, and whoever comes hears it the next time. */
  tell(...args: Args): void;
  readonly size: number;
  clear(): void;
};

/** `part` names in the log the part of the program that tells, such as "relay pool". */
export function createListeners<Args extends readonly unknown[] = []>(part?: string): Listeners<Args> {
  const listeners = new Set<(...args: Args) => void>();
  return {
    add(listener) {
      // two callers may hand in the same function, and one of them leaves first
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

/** The same calls, of which none can fail any more: for listeners that are handed in by name, such as `{ closed, removed }`. */
export function guardCalls<Calls extends object>(calls: Calls, part?: string): Calls {
  const guarded = Object.entries(calls).map(([name, call]) => [
    name,
    call && ((...args: unknown[]) => runGuarded(() => call(...args), part)),
  ]);
  return Object.fromEntries(guarded);
}

/** For code of others that must not stop the work in which it is called. */
export function runGuarded(run: () => void, part?: string): void {
  try {
    run();
  } catch (error) {
    console.error(part ? `${part}: a listener failed:` : 'A listener failed:', error);
  }
}
