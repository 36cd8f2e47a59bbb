import type { DrawnItem } from '../layer-messages.ts';
import { acceleratorLabel } from './accelerators.ts';

/** One list of items on the screen: the bar itself, or a menu that one of its items or a click opened. */
export type Level = { readonly list: HTMLElement; readonly rows: readonly Row[] };
export type Row = {
  readonly button: HTMLElement;
  readonly item: DrawnItem;
  readonly letter: string;
  readonly access: boolean;
};

/** Space that a menu keeps to the window's edges and to the bar. */
const MARGIN = 4;

/** Places a menu beside the item that opened it, or below when neither side has room, and always inside the window. */
export function place(list: HTMLElement, opener: DOMRect, side: 'beside' | 'below'): void {
  const { width, height } = list.getBoundingClientRect();
  const lastLeft = innerWidth - width - MARGIN;
  const beside = opener.right <= lastLeft ? opener.right : opener.left - width;
  const isBelow = side === 'below' || beside < MARGIN;
  const left = isBelow ? Math.min(opener.left, lastLeft) : beside;
  const top = Math.min(isBelow ? opener.bottom + MARGIN : opener.top - MARGIN, innerHeight - height - MARGIN);
  list.style.left = `${Math.max(MARGIN, left)}px`;
  list.style.top = `${Math.max(MARGIN, top)}px`;
}

export function drawList(role: 'menubar' | 'menu', items: readonly DrawnItem[], platform: string): Level {
  const list = document.createElement('div');
  list.role = role;
  list.tabIndex = -1;
  const rows: Row[] = [];
  for (const item of items) {
    if (item.type === 'separator') {
      list.append(document.createElement('hr'));
      continue;
    }
    const access = accessKey(item.label, platform);
    const button = drawItem(item, platform);
    rows.push({ button, item, letter: access || item.label.charAt(0).toLowerCase(), access: access !== '' });
    list.append(button);
  }
  return { list, rows };
}

function drawItem(item: DrawnItem, platform: string): HTMLElement {
  const button = document.createElement('button');
  button.tabIndex = -1;
  button.role = item.type === 'radio' ? 'menuitemradio' : 'menuitem';
  if (!item.enabled) button.ariaDisabled = 'true';
  if (item.type === 'radio') button.ariaChecked = String(item.checked);
  if (item.type === 'submenu') {
    button.ariaHasPopup = 'menu';
    button.ariaExpanded = 'false';
  }
  const part = (className: string, ...content: (string | Node)[]) => {
    const span = document.createElement('span');
    span.className = className;
    span.append(...content);
    return span;
  };
  button.append(part('label', ...labelParts(item.label, platform)));
  if (item.accelerator) button.append(part('keys', acceleratorLabel(item.accelerator, platform)));
  return button;
}

/** Only Windows marks access keys, by an ampersand before the letter. */
const ACCESS = /&(?=[^&\s])/;

/** The letter that chooses an item, or nothing. */
export const accessKey = (label: string, platform: string): string =>
  platform === 'win32' ? (label.split(ACCESS)[1]?.charAt(0).toLowerCase() ?? '') : '';

function labelParts(label: string, platform: string): (string | Node)[] {
  const [before = '', after] = platform === 'win32' ? label.split(ACCESS) : [label];
  if (after === undefined) return [before];
  const letter = document.createElement('u');
  letter.textContent = after.charAt(0);
  return [before, letter, after.slice(1)];
}
