import { TEXT_SIZES } from '../menu-commands.ts';
import type { KeyValueStore } from '../storage/key-value-store.ts';

export type TextSize = (typeof TEXT_SIZES)[number];

export interface TextSizeSetting {
  readonly current: TextSize;
  choose(size: TextSize): void;
}

/** The size that was chosen last. Without storage a chosen size holds until the page is loaded again. */
export function keptTextSize(store: KeyValueStore, key: string, apply: (size: TextSize) => void): TextSizeSetting {
  let current = readSize(store, key);
  return {
    get current() {
      return current;
    },
    choose(size) {
      current = size;
      apply(size);
      try {
        store.set(key, size);
      } catch (error) {
        console.warn('The text size could not be kept:', error);
      }
    },
  };
}

function readSize(store: KeyValueStore, key: string): TextSize {
  try {
    const kept = store.get(key);
    return TEXT_SIZES.find((size) => size === kept) ?? 'standard';
  } catch {
    return 'standard';
  }
}
