/** For `close` of a sheet: a room opens now, and takes the focus itself. */
export const OPENS_ROOM = 'opens-room';

/** Where the ways into a room begin. */
const BEGINNINGS = ['newRoom', 'homeOpenLink', 'newMenuButton'];

/** Opens a sheet that leads into a room, also when it is open already. */
export function openSheet(sheet: HTMLDialogElement, firstField: string): void {
  // Escape leaves the value as it is, which would repeat the end of the time before
  sheet.returnValue = '';
  if (!sheet.open) sheet.showModal();
  sheet.querySelector<HTMLElement>(firstField)?.focus();
}

/** A sheet that was opened from a menu has nothing to give the focus back to: the menu is gone. */
export function returnFocusOf(sheet: HTMLDialogElement): void {
  sheet.addEventListener('close', () => {
    const page = sheet.ownerDocument;
    const { activeElement, body } = page;
    const isKept = activeElement && activeElement !== body && activeElement.checkVisibility();
    if (isKept || sheet.returnValue === OPENS_ROOM) return;
    const next = BEGINNINGS.map((id) => page.getElementById(id)).find((element) => element?.checkVisibility());
    next?.focus({ preventScroll: true });
  });
}
