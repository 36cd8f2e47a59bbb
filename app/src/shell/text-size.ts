import { keptTextSize, type TextSize, type TextSizeSetting } from '../../../lib/ui/kept-text-size.ts';
import type { DeviceStore } from '../records/stores.ts';

/** Every size in the styles follows the root's. */
const ROOT_SIZES: Readonly<Record<TextSize, string>> = { standard: '', large: '125%', huge: '150%' };

/** Applies the kept size at once. */
export function createTextSize(root: HTMLElement, store: DeviceStore): TextSizeSetting {
  const apply = (size: TextSize) => {
    root.style.fontSize = ROOT_SIZES[size];
    root.dataset.textSize = size;
  };
  const setting = keptTextSize(store, 'quendle.textSize', apply);
  apply(setting.current);
  return setting;
}
