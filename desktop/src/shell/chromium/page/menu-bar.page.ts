/*
 * Drives one menu bar, drawn as on Windows, with key presses and clicks, and reads the outcome
 * from the focus, the visible labels and the messages sent. The menu bar lives on from test to
 * test, so each one has to end with it closed.
 */
import { afterAll, beforeEach, expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { drawMenu } from '../menu-items.ts';
import { createLayerFixture } from './layer-fixture.ts';
import { startMenuBar } from './menu-bar.ts';

const layer = createLayerFixture('win32');
startMenuBar(layer.port);
afterAll(layer.restore);

const { drawn, choose } = drawMenu(
  [
    { label: '&File', submenu: [{ label: 'New room' }, { type: 'separator' }, { label: 'Settings…' }] },
    {
      label: '&View',
      submenu: [
        { label: 'Room info', enabled: false },
        { label: 'Text size', submenu: [{ label: 'Standard', type: 'radio', checked: true }, { label: 'Large' }] },
        { label: 'Chats' },
      ],
    },
    { label: '&Room', submenu: [{ label: 'Pin', enabled: false }] },
  ],
  'win32',
);
/**
 * A message carries only an item's id, which choose turns back into the entry given above. A
 * message of another kind would show up here as false.
 */
const chosen = () => layer.sent.map((message) => message.is === 'menu' && choose(message.item)?.label);

beforeEach(() => {
  document.body.innerHTML = '<input value="typed">';
  document.querySelector('input')?.focus();
  layer.sent.length = 0;
  layer.tell({ is: 'menu', items: drawn });
});

// In the case that ends at Room, the keys go from New room to Text size to Standard. The last
// ArrowRight finds no submenu there and turns to Room, whose only item is disabled, so the focus
// stays in the bar.
test.each([
  ['{Alt}', 'File'],
  ['{F10}', 'File'],
  ['{Alt>}v{/Alt}', 'Text size'],
  ['{Alt}{ArrowRight}', 'View'],
  ['{Alt}{ArrowLeft}', 'Room'],
  ['{Alt}{End}{Home}', 'File'],
  ['{Alt}{ArrowDown}', 'New room'],
  ['{Alt}{ArrowDown}{ArrowDown}{ArrowDown}', 'New room'],
  ['{Alt}{ArrowUp}', 'Settings…'],
  ['{Alt}{ArrowDown}{ArrowRight}', 'Text size'],
  ['{Alt}{ArrowDown}{ArrowRight}{ArrowRight}{ArrowDown}', 'Large'],
  ['{Alt}{ArrowDown}{ArrowRight}{ArrowRight}{ArrowLeft}', 'Text size'],
  ['{Alt}{ArrowDown}{ArrowRight}{ArrowRight}{ArrowRight}', 'Room'],
  ['{Alt}{ArrowDown}{Escape}', 'File'],
  ['{Alt}vc', 'Chats'],
  ['{Alt}{Alt}', ''],
  ['{Alt}{Escape}', ''],
  ['{Alt>}{Shift}{/Alt}', ''],
  ['{Shift>}{F10}{/Shift}', ''],
])('%s leads to "%s"', async (keys, focused) => {
  await userEvent.keyboard(keys);
  expect(layer.focused()).toContain(focused);
  // Every string contains the empty one, so for these rows only the missing labels prove that the
  // menu is closed.
  if (!focused) expect(layer.labels()).toEqual([]);
  // Escape leaves one level at a time, and the deepest rows end three levels down.
  await userEvent.keyboard('{Escape}{Escape}{Escape}');
});

test('choosing by key closes the menu and gives the focus back to the page', async () => {
  await userEvent.keyboard('{Alt}v{Enter}{ArrowDown}{Enter}');
  expect(chosen()).toEqual(['Large']);
  expect(layer.labels()).toEqual([]);
  expect(document.activeElement).toBe(document.querySelector('input'));
});

test('the pointer opens menus, passes over disabled items, and closes them beside', async () => {
  await userEvent.keyboard('{Alt}');
  await layer.click('View');
  // A disabled item chooses nothing and leaves its menu open for the next click.
  await layer.click('Room info');
  expect(chosen()).toEqual([]);
  await layer.click('Text size');
  await layer.click('Standard');
  expect(chosen()).toEqual(['Standard']);
  await userEvent.keyboard('{Alt}');
  await userEvent.click(document.documentElement, { position: { x: 300, y: 300 }, force: true });
  expect(layer.labels()).toEqual([]);
});

test('the menu bar opens over a modal dialog of the page', async () => {
  document.body.innerHTML = '<dialog><input></dialog>';
  // A modal dialog makes the rest of the page inert, and its input takes the focus that the menu
  // later gives back.
  document.querySelector('dialog')?.showModal();
  await userEvent.keyboard('{Alt}{ArrowDown}{Enter}');
  expect(chosen()).toEqual(['New room']);
  expect(document.activeElement).toBe(document.querySelector('input'));
});
