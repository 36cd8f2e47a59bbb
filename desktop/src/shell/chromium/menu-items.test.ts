import { expect, test } from 'vitest';
import type { MenuItem } from '../shell.ts';
import { drawMenu } from './menu-items.ts';

const SEPARATOR: MenuItem = { type: 'separator' };

test('standard items get their label and keys, unless the menu names its own', () => {
  const items: MenuItem[] = [{ role: 'redo' }, { role: 'close', label: 'Close window' }];
  const labels = (platform: string) => drawMenu(items, platform).drawn.map((item) => [item.label, item.accelerator]);
  expect(labels('linux')).toEqual([
    ['Redo', 'CmdOrCtrl+Shift+Z'],
    ['Close window', 'CmdOrCtrl+W'],
  ]);
  expect(labels('win32')[0]).toEqual(['Redo', 'Ctrl+Y']);
});

test('items that only macOS has are left out, and so are separators that would be left over', () => {
  const menu = [
    { label: 'About' },
    SEPARATOR,
    { role: 'services' },
    SEPARATOR,
    { role: 'hide' },
    SEPARATOR,
  ] as MenuItem[];
  expect(drawMenu([...menu, { role: 'quit' }, SEPARATOR], 'darwin').drawn.map(({ label }) => label)).toEqual([
    'About',
    '',
    'Quit',
  ]);
});

test('only an item that can be chosen is found, and only in the menu that was drawn', () => {
  const items: MenuItem[] = [
    { label: 'New' },
    { label: 'Pin', enabled: false },
    { label: 'More', submenu: [{ label: 'Leave' }] },
  ];
  const { drawn, choose } = drawMenu(items, 'linux');
  const [fresh, pin, more] = drawn;
  const found = [fresh, pin, more, more?.submenu[0]].map((item) => choose(item?.id ?? 0)?.label);
  expect(found).toEqual(['New', undefined, undefined, 'Leave']);
  expect(drawMenu(items, 'linux').choose(fresh?.id ?? 0)).toBeUndefined();
});
