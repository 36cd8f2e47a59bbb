/*
 * Holds the current text size in memory, beginning with the one that was kept. A choice changes
 * the value first, so that `apply` and the listeners already read the new size.
 */
import { createListeners } from '../flow/listeners.ts';
import { TEXT_SIZES } from '../menu-commands.ts';
import type { KeyValueStore } from '../storage/key-value-store.ts';
import { keptChoice } from './kept-choice.ts';

export type TextSize = (typeof TEXT_SIZES)[number];

export interface TextSizeSetting {
  readonly current: TextSize;
  choose(size: TextSize): void;
  listen(listener: () => void): void;
}

/** The text size that the person chose last. */
export function keptTextSize(store: KeyValueStore, key: string, apply: (size: TextSize) => void): TextSizeSetting {
  const kept = keptChoice(store, key, TEXT_SIZES);
  const listeners = createListeners('text size');
  // Reading does not apply the size: `apply` runs only in `choose`.
  let current = kept.read();
  return {
    get current() {
      return current;
    },
    choose(size) {
      current = size;
      apply(size);
      kept.keep(size);
      listeners.tell();
    },
    listen: (listener) => void listeners.add(listener),
  };
}
