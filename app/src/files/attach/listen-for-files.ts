/**
 * Takes files that are dropped anywhere in the window or pasted, as long as the message box can be used. While files are
 * dragged over the window, the form carries the class `dropping`.
 */
export function listenForFiles(form: HTMLFormElement, box: HTMLElement, add: (files: readonly File[]) => void): void {
  const { ownerDocument: document } = form;
  const canTake = () => form.checkVisibility() && !document.querySelector('dialog[open]');
  const bringsFiles = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes('Files') ?? false;

  document.addEventListener('dragover', (event) => {
    if (!bringsFiles(event)) return;
    // the engine would open the file in place of the program
    event.preventDefault();
    const takes = canTake();
    if (event.dataTransfer) event.dataTransfer.dropEffect = takes ? 'copy' : 'none';
    form.classList.toggle('dropping', takes);
  });
  document.addEventListener('dragleave', ({ relatedTarget }) => {
    if (!relatedTarget) form.classList.remove('dropping');
  });
  document.addEventListener('drop', (event) => {
    form.classList.remove('dropping');
    if (!bringsFiles(event)) return;
    event.preventDefault();
    if (canTake()) add([...(event.dataTransfer?.files ?? [])]);
  });

  document.addEventListener('paste', (event) => {
    const field = (event.target as Element | null)?.closest?.('input, textarea, [contenteditable]');
    const files = [...(event.clipboardData?.files ?? [])];
    if (files.length === 0 || !canTake() || (field && field !== box)) return;
    event.preventDefault();
    add(files);
  });
}
