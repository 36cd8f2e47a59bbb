/**
 * Whether the page may move the focus by itself: the person is not busy elsewhere, and has a keyboard that does not cover half of
 * the screen.
 */
export function mayMoveFocus({ activeElement, body, defaultView }: Document): boolean {
  const isBusy = activeElement && activeElement !== body && activeElement.checkVisibility();
  return !isBusy && defaultView?.matchMedia('(pointer: fine)').matches === true;
}
