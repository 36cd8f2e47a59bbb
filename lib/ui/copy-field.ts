/**
 * Copies the text of a field and says whether that worked. Where the browser denies access to the clipboard, the text stays
 * selected, so that the person can copy it by hand.
 */
export async function copyField(field: HTMLInputElement | HTMLTextAreaElement, text = field.value): Promise<boolean> {
  const page = field.ownerDocument;
  try {
    // Insecure origins have no clipboard, which ends in the same way.
    await page.defaultView?.navigator.clipboard.writeText(text);
    return true;
  } catch {
    if (!field.checkVisibility()) return false;
    field.focus();
    field.select();
    return page.execCommand('copy');
  }
}
