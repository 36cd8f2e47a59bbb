/*
 * Right-clicks real elements and checks how the layer describes the place to the desktop, then
 * plays the desktop's answer and chooses from the menu drawn. `click` replaces the body, selects
 * if asked, and returns the click last sent, or undefined if none was.
 */
import { afterAll, beforeEach, expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import type { Click } from '../layer-messages.ts';
import { drawMenu } from '../menu-items.ts';
import { startContextMenu } from './context-menu.ts';
import { createLayerFixture } from './layer-fixture.ts';

const layer = createLayerFixture();
startContextMenu(layer.port);
// The last test finds its menu button through the patched `attachShadow`, so the patch must
// outlast all tests.
afterAll(layer.restore);

beforeEach(() => {
  // Without this, a right click that sends nothing would return the click of the test before.
  layer.sent.length = 0;
  document.getSelection()?.removeAllRanges();
});

const click = async (markup: string, selected: boolean): Promise<Click | undefined> => {
  document.body.innerHTML = markup;
  const target = document.querySelector<HTMLElement>('#target');
  // A field keeps its text apart from the document's nodes, so `selectAllChildren` would not
  // select it.
  if (target instanceof HTMLInputElement && selected) target.select();
  else if (target && selected) document.getSelection()?.selectAllChildren(target);
  await userEvent.click(target as HTMLElement, { button: 'right' });
  const message = layer.sent.at(-1);
  return message?.is === 'context' ? message.click : undefined;
};
const nothing = { editable: false, canCut: false, canCopy: false, canPaste: false, canSelectAll: false, link: '' };
const field = { ...nothing, editable: true, canPaste: true, canSelectAll: true };

// Cutting needs both an editable place and something to copy. A password is editable but never
// copied, so both are false; a read-only field can be copied from, but is not `:read-write`, so
// cutting, pasting and selecting all are off.
test.each([
  ['plain text', '<p id="target">words</p>', false, nothing],
  ['selected text', '<p id="target">words</p>', true, { ...nothing, canCopy: true }],
  ['a field', '<input id="target" value="typed">', false, field],
  ['an empty field', '<input id="target">', false, { ...field, canSelectAll: false }],
  ['a selection in a field', '<input id="target" value="typed">', true, { ...field, canCut: true, canCopy: true }],
  [
    'a selection in an e-mail field',
    '<input id="target" type="email" value="a@b">',
    true,
    { ...field, canCut: true, canCopy: true },
  ],
  ['a password', '<input id="target" type="password" value="secret">', true, field],
  ['a read-only field', '<input id="target" readonly value="typed">', true, { ...nothing, canCopy: true }],
  ['rich text', '<div contenteditable><b id="target">typed</b></div>', true, { ...field, canCut: true, canCopy: true }],
  [
    'a link',
    '<a href="https://example.org/a b"><i id="target">there</i></a>',
    false,
    { ...nothing, link: 'https://example.org/a%20b' },
  ],
])('%s', async (_, markup, selected, expected) => {
  expect(await click(markup, selected)).toMatchObject(expected);
});

test('a page’s own context menu is left alone', async () => {
  // Runs in the capture phase, ahead of the layer's bubbling listener, which then finds the
  // default prevented and sends nothing. `once` keeps it from silencing the next test.
  addEventListener('contextmenu', (event) => event.preventDefault(), { capture: true, once: true });
  expect(await click('<p id="target">words</p>', false)).toBeUndefined();
});

test('a chosen item finds the field with its selection', async () => {
  const place = await click('<input id="target" value="typed">', true);
  const { drawn, choose } = drawMenu([{ role: 'cut' }, { role: 'copy' }], 'linux');
  layer.tell({ is: 'context', x: place?.x ?? 0, y: place?.y ?? 0, items: drawn });
  await layer.click('Copy');
  const message = layer.sent.at(-1);
  expect(message?.is === 'context-choice' && choose(message.item)?.role).toBe('copy');
  // Opening the menu and clicking in it must take neither the focus nor the selection from the
  // field.
  expect(document.activeElement?.id).toBe('target');
  expect(String(document.getSelection())).toBe('typed');
});
