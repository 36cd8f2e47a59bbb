/** Those who want to hear of something. One that fails keeps the news from none of the others. */
export type Listeners<News extends readonly unknown[] = []> = {
  /** Gives the end of listening. */
  add(listener: (...news: News) => void): () => void;
  /** Whoever leaves meanwhile hears nothing more, and whoever comes hears it the next time. */
  tell(...news: News): void;
  readonly size: number;
  clear(): void;
};

export function createListeners<News extends readonly unknown[] = []>(): Listeners<News> {
  const listeners = new Set<(...news: News) => void>();
  return {
    add(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    tell(...news) {
      for (const listener of [...listeners]) {
        if (listeners.has(listener)) runGuarded(() => listener(...news));
      }
    },
    get size() {
      return listeners.size;
    },
    clear: () => listeners.clear(),
  };
}

/** For code of others that must not stop the work in which it is called. */
export function runGuarded(run: () => void): void {
  try {
    run();
  } catch (error) {
    console.error('A listener failed:', error);
  }
}
