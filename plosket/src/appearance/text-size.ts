import { TEXT_SIZES } from '../../../lib/menu-commands.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';

export type TextSize = (typeof TEXT_SIZES)[number];

export type TextSizeSetting = {
  readonly current: TextSize;
  choose(size: TextSize): void;
};

const KEY = 'plosket.textSize';
const SCALES: Readonly<Record<TextSize, number>> = { standard: 1, large: 1.25, huge: 1.5 };

/**
 * Applies the kept size at once. It multiplies the size that styles and engine give the page, and that may change until all
 * styles are there and while the page is away: so it is taken again whenever the page comes into view.
 */
export function createTextSize(root: HTMLElement, store: KeyValueStore): TextSizeSetting {
  const { ownerDocument: document } = root;
  const { defaultView: window } = document;
  let current = readSize(store);

  function apply(): void {
    root.style.fontSize = '';
    const own = Number.parseFloat(window?.getComputedStyle(root).fontSize ?? '');
    if (current !== 'standard' && own > 0) root.style.fontSize = `${own * SCALES[current]}px`;
  }

  apply();
  document.addEventListener('DOMContentLoaded', apply);
  document.addEventListener('visibilitychange', () => document.visibilityState === 'visible' && apply());
  for (const event of ['load', 'pageshow']) window?.addEventListener(event, apply);

  return {
    get current() {
      return current;
    },
    choose(size) {
      current = size;
      apply();
      try {
        store.set(KEY, size);
      } catch (error) {
        console.warn('The text size could not be kept:', error);
      }
    },
  };
}

function readSize(store: KeyValueStore): TextSize {
  try {
    const kept = store.get(KEY);
    return TEXT_SIZES.find((size) => size === kept) ?? 'standard';
  } catch {
    return 'standard';
  }
}
