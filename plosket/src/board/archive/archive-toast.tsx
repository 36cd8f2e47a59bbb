import { render } from 'preact';
import { cardSelector } from '../cards/tile.tsx';
import type { BoardPage } from '../page.ts';

const SHOWN_MS = 8000;

const shown = new WeakMap<Document, () => void>();

export const removeArchiveToast = (document: Document): void => shown.get(document)?.();

/** Says that a card is in the archive. The toast goes once the person has not pointed at it for a while. */
export function showArchiveToast(page: BoardPage, cardId: string): void {
  const { root, options, current, onClose } = page;
  const { ownerDocument: document } = root;
  removeArchiveToast(document);
  const toast = document.createElement('aside');
  toast.className = 'archive-toast';
  toast.ariaLabel = 'Card archived';
  let isBusy = false;
  let hasFailed = false;
  let stopWaiting = () => {};

  function remove(): void {
    stopWaiting();
    render(null, toast);
    toast.remove();
    if (shown.get(document) === remove) shown.delete(document);
  }
  function wait(): void {
    stopWaiting();
    stopWaiting = options.clock.later(() => {
      if (!toast.matches(':is(:hover, :focus-within)')) remove();
    }, SHOWN_MS);
  }
  async function undo(): Promise<void> {
    if (isBusy) return;
    isBusy = true;
    draw();
    // sending anything else takes the toast away
    shown.delete(document);
    try {
      await page.send({ type: 'unarchiveRecord', id: cardId });
      remove();
      page.focus(cardSelector(cardId));
    } catch (error) {
      console.warn('boards: a card could not be brought back:', error);
      isBusy = false;
      hasFailed = true;
      if (current()) shown.set(document, remove);
      draw();
    }
  }
  function draw(): void {
    render(
      <>
        <span role="status">Card archived. {hasFailed && 'The archive could not be undone. Try again.'}</span>
        <button type="button" aria-disabled={isBusy} onClick={() => void undo()}>
          Undo
        </button>
      </>,
      toast,
    );
  }

  draw();
  for (const event of ['pointerenter', 'focusin']) toast.addEventListener(event, () => stopWaiting());
  for (const event of ['pointerleave', 'focusout']) toast.addEventListener(event, wait);
  document.body.append(toast);
  shown.set(document, remove);
  onClose(remove);
  wait();
}
