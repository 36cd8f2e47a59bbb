import { TEXT_SIZES } from '../../../lib/menu-commands.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';

export type TextSize = (typeof TEXT_SIZES)[number];

export interface TextSizeSetting {
  readonly current: TextSize;
  choose(size: TextSize): void;
}

const KEY = 'quendle.textSize';

/** Every size in the styles follows the root's. */
const ROOT_SIZES: Readonly<Record<TextSize, string>> = { standard: '', large: '125%', huge: '150%' };

/** Applies the kept size at once. Without storage a chosen size holds until the page is loaded again. */
export function createTextSize(root: HTMLElement, store: KeyValueStore): TextSizeSetting {
  let current = readSize(store);

  function apply(): void {
    root.style.fontSize = ROOT_SIZES[current];
    root.dataset.textSize = current;
  }

  apply();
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
