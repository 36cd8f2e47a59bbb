/** Writes in place of what is selected. This is the only way that the person can undo. The focus stays where it is. */
export function writeAtCaret(field: HTMLTextAreaElement, text: string): void {
  const { ownerDocument: document } = field;
  const { activeElement: focused } = document;
  field.focus({ preventScroll: true });
  document.execCommand('insertText', false, text);
  if (focused !== field) (focused as HTMLElement | null)?.focus({ preventScroll: true });
}
