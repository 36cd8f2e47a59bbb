/** Steps from button to button, forward and back. */
const STEPS: ReadonlyMap<string, number> = new Map([
  ['ArrowDown', 1],
  ['ArrowRight', 1],
  ['ArrowUp', -1],
  ['ArrowLeft', -1],
]);

/**
 * Lets the arrow keys go round the dialog's buttons, and keeps the focus in the dialog when a new screen takes away what had
 * it. Gives the end of both.
 */
export function dialogKeys(dialog: HTMLDialogElement): () => void {
  const page = dialog.ownerDocument;

  const onKey = (event: KeyboardEvent) => {
    const step = STEPS.get(event.key);
    if (!step || event.altKey || event.ctrlKey || event.metaKey) return;
    // There they move the caret.
    if (page.activeElement?.matches('input, textarea')) return;
    const buttons = [...dialog.querySelectorAll('button')].filter((each) => !each.disabled && each.checkVisibility());
    const at = buttons.indexOf(page.activeElement as HTMLButtonElement);
    buttons.at((Math.max(at, 0) + step) % buttons.length)?.focus();
    event.preventDefault();
    event.stopImmediatePropagation();
  };

  const keepFocus = new MutationObserver(() => {
    if (!dialog.contains(page.activeElement)) firstPlace(dialog)?.focus();
  });

  // Before the page's own keys.
  page.defaultView?.addEventListener('keydown', onKey, true);
  keepFocus.observe(dialog, { childList: true, subtree: true });
  return () => {
    page.defaultView?.removeEventListener('keydown', onKey, true);
    keepFocus.disconnect();
  };
}

/** What the person came to the screen for: the field to fill in, else the first button. */
const firstPlace = (dialog: HTMLElement): HTMLElement | null =>
  dialog.querySelector('input:not([readonly]), textarea:not([readonly]), button:enabled');
