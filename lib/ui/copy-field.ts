/**
 * Copies what a field holds and says whether that worked. Where the browser keeps the clipboard to itself, the text is left
 * selected, so that the person can copy it by hand.
 */
export async function copyField(field: HTMLInputElement | HTMLTextAreaElement): Promise<boolean> {
  const page = field.ownerDocument;
  try {
    // Insecure origins have no clipboard at all; that ends below as well.
    await page.defaultView?.navigator.clipboard.writeText(field.value);
    return true;
  } catch {
    if (!field.checkVisibility()) return false;
    field.focus();
    field.select();
    return page.execCommand('copy');
  }
}
