import type { MenuItem, MenuRole } from '../shell.ts';
import type { DrawnItem } from './layer-messages.ts';

type Standard = { readonly label: string; readonly accelerator?: string };

/** Standard items as each system names them. Those that only macOS has are not drawn: the menu here is our own. */
const STANDARD: Record<MenuRole, Standard | null> = {
  undo: { label: 'Undo', accelerator: 'CmdOrCtrl+Z' },
  redo: { label: 'Redo', accelerator: 'CmdOrCtrl+Shift+Z' },
  cut: { label: 'Cut', accelerator: 'CmdOrCtrl+X' },
  copy: { label: 'Copy', accelerator: 'CmdOrCtrl+C' },
  paste: { label: 'Paste', accelerator: 'CmdOrCtrl+V' },
  pasteAndMatchStyle: { label: 'Paste and Match Style', accelerator: 'CmdOrCtrl+Shift+V' },
  delete: { label: 'Delete' },
  selectAll: { label: 'Select All', accelerator: 'CmdOrCtrl+A' },
  resetZoom: { label: 'Actual Size', accelerator: 'CmdOrCtrl+0' },
  zoomIn: { label: 'Zoom In', accelerator: 'CmdOrCtrl+Plus' },
  zoomOut: { label: 'Zoom Out', accelerator: 'CmdOrCtrl+-' },
  togglefullscreen: { label: 'Toggle Full Screen', accelerator: 'F11' },
  minimize: { label: 'Minimize', accelerator: 'CmdOrCtrl+M' },
  close: { label: 'Close Window', accelerator: 'CmdOrCtrl+W' },
  quit: { label: 'Quit', accelerator: 'CmdOrCtrl+Q' },
  services: null,
  hide: null,
  hideOthers: null,
  unhide: null,
};

/** The standard items that differ from the table on one system. */
const ELSEWHERE: Partial<Record<string, Partial<Record<MenuRole, Standard>>>> = {
  darwin: { togglefullscreen: { label: 'Toggle Full Screen', accelerator: 'Ctrl+Cmd+F' } },
  win32: { redo: { label: 'Redo', accelerator: 'Ctrl+Y' }, quit: { label: 'Exit' } },
};

export type DrawnMenu = {
  readonly drawn: readonly DrawnItem[];
  /** The item that was chosen, if it is one of these and can be chosen. */
  choose(id: number): MenuItem | undefined;
};

let lastId = 0;

/** Splits a menu into what the layer draws and what stays here. */
export function drawMenu(items: readonly MenuItem[], platform: string): DrawnMenu {
  const chosen = new Map<number, MenuItem>();

  const draw = (item: MenuItem): DrawnItem[] => {
    const standard = item.role && (ELSEWHERE[platform]?.[item.role] ?? STANDARD[item.role]);
    if (standard === null) return [];
    const type = item.submenu ? 'submenu' : (item.type ?? 'item');
    const accelerator = item.accelerator ?? standard?.accelerator;
    const enabled = item.enabled ?? true;
    const id = ++lastId;
    if (enabled && (type === 'item' || type === 'radio')) chosen.set(id, item);
    return [
      {
        id,
        label: item.label ?? standard?.label ?? '',
        type,
        ...(accelerator && { accelerator }),
        enabled: enabled && type !== 'separator',
        checked: item.checked ?? false,
        submenu: drawAll(item.submenu ?? []),
      },
    ];
  };
  const drawAll = (list: readonly MenuItem[]) => withoutIdleSeparators(list.flatMap(draw));

  return { drawn: drawAll(items), choose: (id) => chosen.get(id) };
}

/** Separators stand between two items, once. */
const withoutIdleSeparators = (items: readonly DrawnItem[]) =>
  items.filter(
    ({ type }, index) =>
      type !== 'separator' || (index > 0 && items[index + 1] && items[index + 1]?.type !== 'separator'),
  );
