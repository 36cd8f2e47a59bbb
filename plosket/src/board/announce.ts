/** Has a text read out where the board stands, and takes the one before away. */
export function announceOnBoard(element: Element, text: string): void {
  const { ownerDocument: document } = element;
  const around = element.closest('main')?.parentElement ?? element.parentElement ?? document.body;
  let region = around.querySelector<HTMLElement>(':scope > [data-move-announcement]');
  if (!region) {
    region = document.createElement('p');
    region.dataset.moveAnnouncement = '';
    region.className = 'for-ears';
    region.role = 'status';
    region.ariaLive = 'polite';
    region.ariaAtomic = 'true';
    around.append(region);
  }
  region.textContent = text;
}
