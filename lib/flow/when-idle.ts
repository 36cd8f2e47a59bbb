/** WebKit does not tell when a page is idle. */
const SOON_MS = 50;

/** Runs the work once the page has drawn what it has to, after `latestMs` at the latest. Gives what calls it off. */
export function whenIdle(run: () => void, latestMs?: number): () => void {
  if (!('requestIdleCallback' in globalThis)) {
    const timer = setTimeout(run, SOON_MS);
    return () => clearTimeout(timer);
  }
  const waiting = requestIdleCallback(run, latestMs === undefined ? {} : { timeout: latestMs });
  return () => cancelIdleCallback(waiting);
}
