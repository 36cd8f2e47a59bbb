import type { DialogQueue } from './dialog-queue.ts';

export type NewerVersionNeeds = {
  readonly dialogs: Pick<DialogQueue, 'confirmAction'>;
  /** Ends it. */
  readonly signal?: AbortSignal;
};

/** The page's own event for code that was to be loaded late, and did not come. The build sends it for each `import()`. */
const NOT_LOADED = 'vite:preloadError';
type NotLoaded = Event & { readonly payload?: unknown };

const PROBLEM = 'This part of Quendle could not be loaded. Check your connection, then try again.';

/**
 * A page that stays open for days may be older than its site, where the files that it still needs are gone. It says so then, and in
 * any case in words that a person understands.
 */
export function followNewerVersion(window: Window, { dialogs, signal }: NewerVersionNeeds): void {
  let isAsked = false;

  async function ask(): Promise<void> {
    if (isAsked || !(await isReplaced(window))) return;
    isAsked = true;
    const isWanted = await dialogs.confirmAction({
      title: 'Quendle has been updated',
      message: 'Load this page again. What you have written is kept.',
      confirmLabel: 'Load again',
      cancelLabel: 'Not now',
    });
    isAsked = false;
    // boards may be shown within the chat page, which is as old
    if (isWanted) (window.top ?? window).location.reload();
  }

  function hear({ payload }: NotLoaded): void {
    // what was pressed shows this text
    if (payload instanceof Error) payload.message = PROBLEM;
    void ask();
  }
  window.addEventListener(NOT_LOADED, hear, signal && { signal });
}

/** Whether the site now gives a page that begins with other code. A site out of reach does not tell. */
async function isReplaced({ document, location }: Window): Promise<boolean> {
  const own = document.querySelector<HTMLScriptElement>('script[type=module][src]')?.getAttribute('src');
  try {
    const answer = await fetch(location.pathname, { cache: 'no-store' });
    return answer.ok && own !== undefined && own !== null && !(await answer.text()).includes(own);
  } catch {
    return false;
  }
}
