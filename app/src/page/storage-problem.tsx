import { render } from 'preact';
import type { StorageProblem } from '../../../lib/storage/page-stores.ts';

/** In place of the start, when this device cannot open what it keeps: no room may be opened then. */
export function drawStorageProblem(
  element: HTMLElement,
  { text, startAfresh }: StorageProblem,
  reload: () => void,
): void {
  const afresh = () => {
    startAfresh?.();
    reload();
  };
  element.hidden = false;
  element.replaceChildren();
  render(
    <>
      <div>
        <h1>Quendle cannot open your rooms</h1>
        <p>{text}</p>
      </div>
      <div class="start-buttons">
        {startAfresh && (
          <button type="button" class="danger" onClick={afresh}>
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
}
