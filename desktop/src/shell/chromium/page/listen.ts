/**
 * Listens on the window for as long as it lives, ahead of the page's own scripts. A page that writes its document anew
 * (`document.open`) takes every listener off the window with it; the observer stays, and puts this one back.
 */
export function listen<K extends keyof WindowEventMap>(
  type: K,
  listener: (event: WindowEventMap[K]) => void,
  phase: 'before the page' | 'after the page' = 'before the page',
): void {
  const add = () => addEventListener(type, listener, phase === 'before the page');
  add();
  new MutationObserver(add).observe(document, { childList: true });
  setTimeout(add); // nothing observes yet when a page writes the window that it has just opened
}
