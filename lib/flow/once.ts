const running = new WeakMap<object, Map<string, Promise<unknown>>>();

/** Runs work that must not run twice at a time for one owner. A second caller gets the run that is under way. */
export function once<T>(owner: object, key: string, run: () => Promise<T>): Promise<T> {
  const runs = running.get(owner) ?? new Map<string, Promise<unknown>>();
  running.set(owner, runs);
  const known = runs.get(key);
  if (known) return known as Promise<T>;
  const next = run().finally(() => runs.delete(key));
  runs.set(key, next);
  return next;
}
