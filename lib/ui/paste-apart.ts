/**
 * For `onPaste` of a field that takes a link: people paste whole messages. A field of one line drops line breaks, so that the
 * first word of the next line would become part of the link.
 */
export function pasteLinesApart(event: ClipboardEvent): void {
  const text = event.clipboardData?.getData('text/plain').trim() ?? '';
  if (!/[\r\n]/.test(text)) return;
  event.preventDefault();
  // typed, so that it can be undone
  (event.target as Node).ownerDocument?.execCommand('insertText', false, text.replace(/\s+/g, ' '));
}
