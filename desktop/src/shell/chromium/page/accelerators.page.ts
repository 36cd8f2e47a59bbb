/*
 * Tests the accelerators twice over: first the reading, matching and labelling as plain functions,
 * then the window listeners under real key presses. The listeners start once, on the fixture's
 * port, and stay for every test. A menu goes in by `layer.tell`, what the keys cause gathers in
 * `layer.sent`, and `seen` holds the keys that got past.
 */
import { beforeEach, expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { drawMenu } from '../menu-items.ts';
import { acceleratorLabel, isPressed, readAccelerator, startAccelerators } from './accelerators.ts';
import { createLayerFixture } from './layer-fixture.ts';

const layer = createLayerFixture();
startAccelerators(layer.port);
layer.restore();

const seen: string[] = [];
// Stands for the page: it is added after `startAccelerators`, on the same target and phase, so
// `stopImmediatePropagation` there keeps a caught key out of `seen`.
addEventListener('keydown', (event) => void seen.push(event.key), true);

beforeEach(() => {
  layer.sent.length = 0;
  seen.length = 0;
});

// The physical key counts only for digits and for letters beyond ASCII: `т` on KeyN matches N,
// while Dvorak's `b` on KeyN does not.
test.each([
  ['CmdOrCtrl+N', 'linux', { key: 'n', ctrlKey: true }, true],
  ['CmdOrCtrl+N', 'darwin', { key: 'n', metaKey: true }, true],
  ['CmdOrCtrl+N', 'darwin', { key: 'n', ctrlKey: true }, false],
  ['CmdOrCtrl+N', 'linux', { key: 'N', ctrlKey: true, shiftKey: true }, false],
  ['CmdOrCtrl+N', 'linux', { key: 'N', ctrlKey: true }, true], // caps lock
  ['CmdOrCtrl+N', 'linux', { key: 'т', code: 'KeyN', ctrlKey: true }, true], // Cyrillic
  ['CmdOrCtrl+N', 'linux', { key: 'b', code: 'KeyN', ctrlKey: true }, false], // Dvorak
  ['CmdOrCtrl+N', 'linux', { key: 'n', ctrlKey: true, modifierAltGraph: true }, false],
  ['CmdOrCtrl+1', 'linux', { key: '&', code: 'Digit1', ctrlKey: true }, true], // French
  ['CmdOrCtrl+/', 'linux', { key: '/', code: 'Digit7', ctrlKey: true, shiftKey: true }, true], // German
  ['Ctrl+,', 'linux', { key: ',', ctrlKey: true }, true],
  ['CmdOrCtrl+Plus', 'linux', { key: '=', ctrlKey: true }, true],
  ['F11', 'linux', { key: 'F11' }, true],
])('%s on %s for %o: %s', (text, platform, pressed, expected) => {
  expect(isPressed(readAccelerator(text, platform), new KeyboardEvent('keydown', pressed))).toBe(expected);
});

test('labels follow the system', () => {
  expect(acceleratorLabel('CmdOrCtrl+Shift+Z', 'linux')).toBe('Ctrl+Shift+Z');
  expect(acceleratorLabel('CmdOrCtrl+Shift+Z', 'darwin')).toBe('⇧⌘Z');
  // `Plus` is read as the key `+`, which is then joined to `Ctrl` by another `+`.
  expect(acceleratorLabel('CmdOrCtrl+Plus', 'win32')).toBe('Ctrl++');
});

test('accelerators reach the desktop and not the page; those of disabled items reach the page', async () => {
  const { drawn, choose } = drawMenu(
    [
      { label: 'New', accelerator: 'CmdOrCtrl+J' },
      { label: 'Search', accelerator: 'CmdOrCtrl+K', enabled: false },
      { role: 'undo' },
    ],
    'linux',
  );
  layer.tell({ is: 'menu', items: drawn });
  await userEvent.keyboard('{Control>}jkz{/Control}');
  expect(layer.sent.map((message) => message.is === 'menu' && choose(message.item)?.label)).toEqual(['New']);
  // Ctrl+J is missing as the menu took it. K is disabled, so it was never caught, and Ctrl+Z is
  // left to the engine.
  expect(seen).toEqual(['Control', 'k', 'z']);
});

test.each([
  ['{Control>}u{/Control}', true],
  ['{Alt>}{ArrowLeft}{/Alt}', true],
  ['{F5}', true],
  ['{Control>}c{/Control}', false],
  ['{Control>}{ArrowLeft}{/Control}', false],
  ['x', false],
])('a browser’s own key is dead: %s %s', async (keys, dead) => {
  const events: KeyboardEvent[] = [];
  const keep = (event: KeyboardEvent) => void events.push(event);
  // The layer's last listener runs after this one, so the event is kept and `defaultPrevented`
  // read only when the keys are done.
  addEventListener('keydown', keep);
  await userEvent.keyboard(keys);
  removeEventListener('keydown', keep);
  expect(events.at(-1)?.defaultPrevented).toBe(dead);
});
