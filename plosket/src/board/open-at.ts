import type { BoardPage } from './page.ts';

/** The fields of an open card that can get the focus. The first one on screen gets it. */
const FIELDS = {
  due: ['#card-due'],
  comment: ['.card-detail .comment-box textarea'],
  labels: ['.card-detail .swatches [type="checkbox"]', '.card-detail [aria-label="New label"]'],
} as const;

/** Opens a card, where it is not open yet, to write in this field. */
export function openCardAt(page: BoardPage, cardId: string, field: keyof typeof FIELDS): void {
  const { ownerDocument: document } = page.root;
  function focus(): void {
    page.redraw();
    const selector = FIELDS[field].find((each) => document.querySelector(each));
    if (!selector) return;
    const folded = document.querySelector(selector)?.closest('details');
    if (folded) folded.open = true;
    page.focus(selector);
  }
  if (page.shown().openCardId === cardId) {
    focus();
    return;
  }
  // the page hears of a new address first, and goes to the card's heading
  document.defaultView?.addEventListener('hashchange', focus, { once: true, signal: page.signal });
  page.open(cardId);
}
