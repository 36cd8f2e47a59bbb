import type { Page } from './page.ts';

/** A page that crashes at its start would do so for ever. */
const AGAIN_WITHIN_MS = 60_000;

/** Brings a page that crashed back by itself, once. After a second crash the engine's own page offers a button for it. */
export function reviveCrashed(page: Page, now = () => performance.now()): void {
  let last = Number.NEGATIVE_INFINITY;
  page.on('gone', () => {
    const isSecond = now() - last < AGAIN_WITHIN_MS;
    last = now();
    if (!isSecond) page.session.send('Page.reload').catch(() => {}); // closed meanwhile
  });
}
