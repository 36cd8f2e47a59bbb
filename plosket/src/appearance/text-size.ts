import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { keptChoice } from '../../../lib/ui/kept-choice.ts';
import { keptTextSize, type TextSize, type TextSizeSetting } from '../../../lib/ui/kept-text-size.ts';

/** As menus and dialogs name them. */
export const TEXT_SIZES: readonly (readonly [TextSize, string])[] = [
  ['standard', 'Standard'],
  ['large', 'Large'],
  ['huge', 'Huge'],
];

const SCALES: Readonly<Record<TextSize, number>> = { standard: 1, large: 1.25, huge: 1.5 };

const KEY = 'plosket.textSize';
/** The program's own text size. It holds here until the person chooses another one for their boards. */
const PROGRAM_KEY = 'quendle.textSize';

/**
 * Applies the kept size at once. It multiplies the size that styles and engine give the page, and that may change until all
 * styles are there and while the page is away: so it is taken again whenever the page comes into view.
 */
export function createTextSize(root: HTMLElement, store: KeyValueStore): TextSizeSetting {
  const { ownerDocument: document } = root;
  const { defaultView: window } = document;
  const ofProgram = keptChoice(store, PROGRAM_KEY, ['standard', 'large', 'huge']);
  let isChosen = hasChosen(store);
  const size = () => (isChosen ? setting.current : ofProgram.read());
  const apply = () => {
    root.style.fontSize = '';
    root.dataset.textSize = size();
    const own = Number.parseFloat(window?.getComputedStyle(root).fontSize ?? '');
    if (size() !== 'standard' && own > 0) root.style.fontSize = `${own * SCALES[size()]}px`;
  };
  const setting = keptTextSize(store, KEY, apply);

  apply();
  document.addEventListener('DOMContentLoaded', apply);
  document.addEventListener('visibilitychange', () => document.visibilityState === 'visible' && apply());
  window?.addEventListener('storage', ({ key }) => key === PROGRAM_KEY && apply());
  for (const event of ['load', 'pageshow']) window?.addEventListener(event, apply);
  return {
    get current() {
      return size();
    },
    choose(next) {
      isChosen = true;
      setting.choose(next);
    },
    listen: setting.listen,
  };
}

function hasChosen(store: KeyValueStore): boolean {
  try {
    return store.get(KEY) !== null;
  } catch {
    return false;
  }
}
