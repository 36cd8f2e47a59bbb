/*
 * Fills an element with the reason why storage cannot be opened, a button that tries again, and,
 * if the problem offers it, one that starts afresh.
 */
import { render } from 'preact';
import type { StorageProblem } from '../../../lib/storage/page-stores.ts';

const NOT_REMOVED = 'This device could not remove it. Check that the disk has space left, then try again.';

/** In place of the start, when this device cannot open what it keeps: no room may be opened then. */
export function drawStorageProblem(
  element: HTMLElement,
  { text, startAfresh }: StorageProblem,
  reload: () => void,
): void {
  // Runs again with another sentence when starting afresh fails; the buttons stay, so the person
  // can repeat it.
  const draw = (said: string) =>
    render(
      <>
        <div>
          <h1>Quendle cannot open your rooms</h1>
          <p>{said}</p>
        </div>
        <div class="start-buttons">
          {startAfresh && (
            <button type="button" class="danger" onClick={() => startAfresh().then(reload, () => draw(NOT_REMOVED))}>
              Start afresh
            </button>
          )}
          <button type="button" class="primary" onClick={reload}>
            Try again
          </button>
        </div>
      </>,
      element,
    );
  element.hidden = false;
  // Must come before the first render, or it would remove what Preact has just drawn.
  element.replaceChildren();
  draw(text);
}
