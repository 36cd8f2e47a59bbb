import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { keptTextSize, type TextSize, type TextSizeSetting } from '../../../lib/ui/kept-text-size.ts';

const SCALES: Readonly<Record<TextSize, number>> = { standard: 1, large: 1.25, huge: 1.5 };

/**
 * Applies the kept size at once. It multiplies the size that styles and engine give the page, and that may change until all
 * styles are there and while the page is away: so it is taken again whenever the page comes into view.
 */
export function createTextSize(root: HTMLElement, store: KeyValueStore): TextSizeSetting {
  const { ownerDocument: document } = root;
  const { defaultView: window } = document;
  const apply = (size: TextSize) => {
    root.style.fontSize = '';
    const own = Number.parseFloat(window?.getComputedStyle(root).fontSize ?? '');
    if (size !== 'standard' && own > 0) root.style.fontSize = `${own * SCALES[size]}px`;
  };
  const setting = keptTextSize(store, 'plosket.textSize', apply);
  const applyAgain = () => apply(setting.current);

  applyAgain();
  document.addEventListener('DOMContentLoaded', applyAgain);
  document.addEventListener('visibilitychange', () => document.visibilityState === 'visible' && applyAgain());
  for (const event of ['load', 'pageshow']) window?.addEventListener(event, applyAgain);
  return setting;
}
