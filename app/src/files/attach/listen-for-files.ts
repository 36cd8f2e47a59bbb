import { listenForDrops } from '../../../../lib/ui/dropped-files.ts';

/**
 * Takes files that are dropped anywhere in the window or pasted, as long as the message box can be used. While files are
 * dragged over the window, the form carries the class `dropping`.
 */
export function listenForFiles(form: HTMLFormElement, box: HTMLElement, add: (files: readonly File[]) => void): void {
  const { ownerDocument: document } = form;
  const canTake = () => form.checkVisibility() && !document.querySelector('dialog[open]');

  listenForDrops(document, {
    takes: canTake,
    mark: (isOver) => form.classList.toggle('dropping', isOver),
    add,
  });

  document.addEventListener('paste', (event) => {
    const field = (event.target as Element | null)?.closest?.('input, textarea, [contenteditable]');
    const files = [...(event.clipboardData?.files ?? [])];
    if (files.length === 0 || !canTake() || (field && field !== box)) return;
    event.preventDefault();
    add(files);
  });
}
